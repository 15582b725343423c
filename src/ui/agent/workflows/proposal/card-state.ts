import { relativeTimeText } from '#ui/base/common/times.ts'
import type { WorkflowProposal } from '#ui/state/api/workflow-records.ts'
import type { WorkflowProposalState } from '#ui/state/conversation/proposal-store.ts'

export interface ProposalNotice {
  readonly text: string
  readonly tone: 'warning' | 'danger'
}

export interface ProposalButton {
  readonly label: string
  readonly icon: 'start' | 'warning' | 'check' | null
  /** `done` and `stuck` say only how things stand. */
  readonly look: 'primary' | 'done' | 'stuck'
  readonly disabled: boolean
}

export interface ProposalCardState {
  readonly canRevise: boolean
  readonly notice: ProposalNotice | null
  readonly button: ProposalButton | null
  /** The parts of the line under the button. */
  readonly footer: readonly { readonly text: string; readonly title?: string }[]
}

type Changes = Pick<WorkflowProposalState, 'saving' | 'revising' | 'saveError'>

const withoutPeriod = (text: string) => text.replace(/\.+$/, '')

/** Everything that the card of a proposal says and offers beside its steps. */
export function proposalCardState(
  proposal: WorkflowProposal,
  isComplete: boolean,
  { saving, revising, saveError }: Changes,
  now: number,
): ProposalCardState {
  const { saved, starts, trigger_error } = proposal
  const isSaved = Boolean(saved)
  const canSave = proposal.can_save === true && isComplete
  const isStuck = isSaved && Boolean(starts) && (Boolean(trigger_error) || starts?.on === false)
  const canTurnOn = isStuck && proposal.can_set_trigger === true
  return {
    canRevise: proposal.can_revise === true && Boolean(proposal.agent_steps) && isComplete,
    notice: saveError ? { text: saveError, tone: 'danger' } : isSaved ? null : noticeOf(proposal, isComplete),
    button: isSaved || canSave ? buttonOf({ isSaved, isStuck, canTurnOn, saving, revising }) : null,
    footer: isSaved ? savedFooter(proposal, isStuck, canTurnOn, now) : newFooter(proposal),
  }
}

function noticeOf({ starts, error, stale }: WorkflowProposal, isComplete: boolean): ProposalNotice | null {
  if (starts?.found === false) {
    const text = 'The event subscription that starts it no longer exists. Ask the agent for a new version.'
    return { text, tone: 'warning' }
  }
  if (error) return { text: `${withoutPeriod(error)}. Ask the agent to fix it.`, tone: 'danger' }
  if (stale) {
    return { text: 'The saved workflow changed after this was proposed. Ask for a new version.', tone: 'warning' }
  }
  return isComplete ? null : { text: 'This workflow is too long to show here. Ask for a shorter one.', tone: 'warning' }
}

interface ButtonFlags extends Omit<Changes, 'saveError'> {
  readonly isSaved: boolean
  readonly isStuck: boolean
  readonly canTurnOn: boolean
}

function buttonOf({ isSaved, isStuck, canTurnOn, saving, revising }: ButtonFlags): ProposalButton {
  const disabled = saving || revising
  if (canTurnOn) return { label: saving ? 'Turning on…' : 'Turn on', icon: 'start', look: 'primary', disabled }
  if (saving) return { label: 'Saving…', icon: null, look: 'primary', disabled }
  if (!isSaved) return { label: 'Save workflow', icon: null, look: 'primary', disabled }
  return isStuck
    ? { label: 'Saved · won’t start on its own', icon: 'warning', look: 'stuck', disabled: true }
    : { label: 'Saved', icon: 'check', look: 'done', disabled: true }
}

function savedFooter(
  { saved, trigger_error, runs_on_earlier_version: runs = 0 }: WorkflowProposal,
  isStuck: boolean,
  canTurnOn: boolean,
  now: number,
): ProposalCardState['footer'] {
  const by = saved?.by.kind === 'agent' ? 'the agent' : saved?.by.name || 'a person'
  const time = relativeTimeText(saved?.at, now)
  const way = canTurnOn ? 'Turn it on to start it on its own.' : 'Ask the agent to set its trigger.'
  const going = runs === 1 ? 'A run already going finishes' : `${runs} runs already going finish`
  return [
    { text: `Saved by ${by}` },
    ...(time ? [{ text: time.text, title: time.title }] : []),
    ...(isStuck ? [{ text: trigger_error ? `${withoutPeriod(trigger_error)}. ${way}` : way }] : []),
    ...(runs === 0 ? [] : [{ text: `${going} on the earlier version; the next run uses this one.` }]),
  ]
}

function newFooter({ can_manage, base_digest }: WorkflowProposal): ProposalCardState['footer'] {
  if (!can_manage) return [{ text: 'Only people who manage this agent can save it' }]
  return base_digest ? [{ text: 'Replaces the saved workflow' }] : []
}
