import type { ApprovalDecision, LocalApprovalRequest } from '#machine/device/control-protocol.ts'
import type { LocalDeviceStatus } from '#shared/device-status.ts'
import type { Dialogs, Question, Questions } from '#platform/contract.ts'
import type { ProjectSetupConfirmation } from './project-setup.ts'
import type { TrustedAgentChoice } from './trusted-agents.ts'
import { openProjectWindow } from './project-window.ts'

export interface LocalSetupChoice extends ProjectSetupConfirmation {
  readonly access: 'projects' | 'machine'
}

export interface LocalQuestionsOptions {
  readonly questions: Questions
  readonly dialogs: Pick<Dialogs, 'chooseFolders'>
  readonly homeFolder: string
  /** Whoever may use the whole computer may then use its screen too. */
  readonly hasScreenControl?: boolean
  /** What is set on this computer now, and which agents could be trusted here. */
  readonly access: {
    status(): Promise<LocalDeviceStatus | null>
    trustChoices(signal: AbortSignal): Promise<readonly TrustedAgentChoice[]>
    previewConfiguration(confirmation: ProjectSetupConfirmation): Promise<void>
  }
}

const decisions: readonly ApprovalDecision[] = ['deny', 'once', 'remember']

const commandQuestion = (request: LocalApprovalRequest): Question => ({
  title: 'Local command request',
  message: 'Allow this command on your computer?',
  facts: [
    { label: 'Sender', value: request.principalName, id: request.principalId },
    { label: 'Agent', value: request.agentName, id: request.agentId },
    { label: 'Project', value: JSON.stringify(request.root) },
  ],
  command: request.request,
  note: 'This command uses your OS account’s access. Remembering applies only to this sender, agent, project and current cloud permission.',
  buttons: ['Deny', 'Allow once', 'Remember permission'],
  defaultButton: 0,
  cancelButton: 0,
})

const reaches = ['projects', 'machine', null] as const

const reachQuestion = (hasScreenControl: boolean): Question => ({
  title: 'Agent access',
  message: 'What may agents use on this computer?',
  note: [
    'Projects: Agents work in the folders you choose, and ask before they run a command.',
    'Whole computer: Authorized agents can run commands across this computer with your OS account’s access, without project or command prompts.',
    ...(hasScreenControl
      ? ['They can also see your screen and use mouse and keyboard, once the system allows it.']
      : []),
  ].join('\n\n'),
  buttons: ['Choose projects…', 'Allow the whole computer', 'Cancel'],
  defaultButton: 0,
  cancelButton: 2,
})

/** Asks the person what agents may do on this computer, outside of the page. */
export function createLocalQuestions({
  questions,
  dialogs,
  homeFolder,
  hasScreenControl = false,
  access,
}: LocalQuestionsOptions) {
  /** Whose projects are in use only changes them. */
  async function askReach(signal: AbortSignal): Promise<(typeof reaches)[number]> {
    const status = await access.status()
    signal.throwIfAborted()
    if (status?.enabled && status.access === 'projects') return 'projects'
    return reaches[await questions.ask(reachQuestion(hasScreenControl), signal)]!
  }

  return {
    async setup(signal: AbortSignal): Promise<LocalSetupChoice | null> {
      if (!questions.canAsk()) throw new Error('Open the Quillmar window to select projects')
      questions.prepare()
      const reach = await askReach(signal)
      if (reach === null) return null
      if (reach === 'machine') return { roots: [homeFolder], trustedAgents: [], access: reach }
      const choices = await access.trustChoices(signal)
      const confirmation = await openProjectWindow(
        { questions, dialogs, choices, preview: access.previewConfiguration },
        signal,
      )
      return confirmation && { ...confirmation, access: reach }
    },
    prompt: async (request: LocalApprovalRequest, signal: AbortSignal): Promise<ApprovalDecision> =>
      decisions[await questions.ask(commandQuestion(request), signal)]!,
  }
}
