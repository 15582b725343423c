import type { CodingToolStatus, LocalDeviceStatus } from '#shared/device-status.ts'
import type { BadgeProps } from '#ui/base/kit/badge.tsx'

export const accessDescriptions = {
  on: {
    machine: 'Agents you allow can run commands on this computer.',
    projects: 'Agents you allow can run commands in your chosen projects.',
  },
  off: {
    machine: 'Off. No agent can run anything on this computer.',
    projects: 'Off. Turn on to choose projects for local commands.',
  },
}

export const accessFootnotes: Record<LocalDeviceStatus['access'], string> = {
  machine:
    'Authorized agents can run commands across this computer with your OS account’s access, without project or command prompts.',
  projects:
    'Commands run as your OS account. Project folders set the working directory, not a filesystem sandbox. New requests ask for your approval unless you remember permission.',
}

interface StateTexts {
  readonly badge: string
  readonly tone?: BadgeProps['tone']
  readonly status: string
}

const computerControlStates: Readonly<Record<string, StateTexts>> = {
  paused: { badge: 'Paused', status: 'Screen and input access is paused. Other local tasks can keep running.' },
  stopping: { badge: 'Stopping…', status: 'Stopping computer control and closing its connections.' },
  active: { badge: 'In use', tone: 'info', status: 'A computer-control request is in progress.' },
  'permission-required': {
    badge: 'Permission needed',
    status: 'Allow the macOS permissions below to use screen and input control.',
  },
  starting: { badge: 'Starting…', status: 'Connecting the local computer driver.' },
  available: {
    badge: 'Permissions granted',
    status: 'Screen and input permissions are granted. Each request checks access again.',
  },
  unchecked: {
    badge: 'Checked per request',
    status: 'The native driver checks this session and its permissions when an agent requests control.',
  },
  unavailable: {
    badge: 'Unavailable',
    status: 'The computer driver is unavailable. Check permissions, then reconnect Quillmar.',
  },
  attention: {
    badge: 'Needs attention',
    tone: 'warning',
    status: 'Computer cleanup could not be confirmed. Restart Quillmar before using computer control again.',
  },
  locked: {
    badge: 'Locked',
    status: 'Unlock this Mac to use screen and input control. Other local tasks can keep running.',
  },
  sleeping: { badge: 'Asleep', status: 'Screen and input control is unavailable while this Mac is asleep.' },
  'session-unavailable': {
    badge: 'Session unavailable',
    status: 'The OS could not confirm an interactive session. Computer control is unavailable.',
  },
}

export const computerControlTexts = (state: string): StateTexts =>
  Object.hasOwn(computerControlStates, state) ? computerControlStates[state]! : computerControlStates.unavailable!

interface ToolTexts {
  readonly badge: string
  readonly tone?: BadgeProps['tone']
  readonly descriptions: Record<CodingToolStatus['provider'], string>
}

const codingToolStates: Record<CodingToolStatus['state'], ToolTexts> = {
  checking: {
    badge: 'Checking…',
    descriptions: {
      codex: 'Checking your local Codex installation.',
      mivet: 'Checking your local Mivet installation.',
      claude: 'Checking your local Claude Code installation.',
    },
  },
  ready: {
    badge: 'Signed in',
    tone: 'success',
    descriptions: {
      codex: 'Tasks use the Codex account on this computer.',
      mivet: 'Tasks use Mivet’s local provider settings.',
      claude: 'Tasks use the Claude Code account on this computer.',
    },
  },
  'not-installed': {
    badge: 'Not installed',
    descriptions: {
      codex: 'Install the Codex CLI, then reconnect Quillmar.',
      mivet: 'Install Mivet on this computer, then reconnect Quillmar.',
      claude: 'Install Claude Code on this computer, then reconnect Quillmar.',
    },
  },
  'sign-in-required': {
    badge: 'Sign in needed',
    descriptions: {
      codex: 'Run codex login locally, then reconnect Quillmar.',
      mivet: 'Sign in to the selected provider in Mivet, then reconnect Quillmar.',
      claude: 'Run claude auth login locally, then reconnect Quillmar.',
    },
  },
  unavailable: {
    badge: 'Needs attention',
    descriptions: {
      codex: 'Codex could not be checked. Reconnect Quillmar to try again.',
      mivet: 'Mivet could not be checked. Reconnect Quillmar to try again.',
      claude: 'Claude Code could not be checked. Reconnect Quillmar to try again.',
    },
  },
}

/** A newer device service may know states that this page does not. */
export function codingToolTexts({ provider, state }: CodingToolStatus): Omit<ToolTexts, 'descriptions'> & {
  readonly description: string | undefined
} {
  const { descriptions, ...texts } = Object.hasOwn(codingToolStates, state)
    ? codingToolStates[state]
    : codingToolStates.unavailable
  return { ...texts, description: Object.hasOwn(descriptions, provider) ? descriptions[provider] : undefined }
}
