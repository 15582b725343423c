import { mergeClassNames } from '#ui/base/kit/core/merge-class-names.ts'
import { Icon, type IconSource } from '#ui/base/kit/icon.tsx'
import {
  MessageCircleQuestion,
  MessageSquareText,
  Pause,
  Robot,
  Send,
  Terminal,
  Workflow,
} from '#ui/base/kit/icons/registry.ts'
import { humanizeStepId } from '../model/names.ts'
import '../workflows.css'

const tileColours = {
  agent: 'bg-(--agents-workflow-agent-tile)',
  command: 'bg-(--agents-workflow-command-tile)',
  message: 'bg-(--agents-workflow-message-tile)',
  approval: 'bg-(--agents-workflow-approval-tile)',
  input: 'bg-(--agents-workflow-input-tile)',
}

export interface TileLook {
  readonly icon: IconSource
  readonly colour: keyof typeof tileColours
}

interface KindLook extends TileLook {
  readonly label: string
}

const kinds = new Map<string, KindLook>([
  ['agent', { label: 'AI step', icon: Robot, colour: 'agent' }],
  ['pipeline', { label: 'Command', icon: Terminal, colour: 'command' }],
  ['send', { label: 'Send', icon: Send, colour: 'message' }],
  ['ask', { label: 'Ask', icon: MessageCircleQuestion, colour: 'message' }],
  ['approval', { label: 'Approval', icon: Pause, colour: 'approval' }],
  ['input', { label: 'Input', icon: MessageSquareText, colour: 'input' }],
])

export const stepKindLook = (kind: string): KindLook =>
  kinds.get(kind) ?? { label: humanizeStepId(kind), icon: MessageCircleQuestion, colour: 'input' }

/** Who does a step, as the rows of a list name it. */
export const actorTiles = new Map<string, TileLook>([
  ['agent', { icon: Robot, colour: 'agent' }],
  ['command', { icon: Terminal, colour: 'command' }],
  ['sandbox', { icon: Terminal, colour: 'command' }],
  ['you', { icon: Pause, colour: 'approval' }],
  ['message', { icon: Send, colour: 'message' }],
  ['group', { icon: Workflow, colour: 'input' }],
])

export function StepTile({ look: { icon, colour }, dimmed = false }: { look: TileLook; dimmed?: boolean }) {
  return (
    <span
      className={mergeClassNames(
        'grid size-6 shrink-0 place-items-center rounded-sm text-white',
        dimmed ? 'bg-fg-subtle' : tileColours[colour],
      )}
    >
      <Icon icon={icon} size="sm" />
    </span>
  )
}
