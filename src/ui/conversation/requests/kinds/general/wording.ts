import type { Interaction } from '#shared/records/interaction.ts'
import type { InteractionResults } from '#shared/records/interaction-response.ts'
import { chosenNote } from '../../parts/response-texts.ts'
import type { RequestStanding } from '../../standing.ts'
import type { InteractionEntry } from '../../store/types.ts'

export interface RequestWording {
  /** Small, above the title. */
  readonly label: string
  readonly confirm: string
  /** What confirming brings. */
  readonly hint: string
  readonly decline?: string
  /** It takes something away. */
  readonly isDangerous?: boolean
  /** The label once it is confirmed. */
  readonly confirmed?: string
}

const wordings: { [Kind in Interaction['kind']]?: RequestWording } = {
  agent_create: {
    label: 'New agent request',
    confirm: 'Create agent',
    hint: 'You will own this agent. The selected accounts, repositories and apps will be enabled for it.',
    confirmed: 'Agent created',
  },
  agent_archive: {
    label: 'Agent archive request',
    confirm: 'Archive agent',
    hint: 'The agent will leave the workspace and stop running. Audit history is kept.',
    isDangerous: true,
    confirmed: 'Agent archived',
  },
  repository_access: {
    label: 'Repository access request',
    confirm: 'Allow repository access',
    hint: 'Replaces any existing access to this repository.',
    confirmed: 'Access allowed',
  },
  ostrel_run: {
    label: 'Ostrel run request',
    confirm: 'Start run',
    hint: 'Starts browsers in Ostrel and uses browser minutes.',
    confirmed: 'Run started',
  },
  ostrel_deep_scan: {
    label: 'Deep scan request',
    confirm: 'Start deep scan',
    hint: 'Starts browsers in Ostrel and uses browser minutes.',
    confirmed: 'Deep scan started',
  },
  ostrel_project_access: {
    label: 'Ostrel access request',
    confirm: 'Allow Ostrel access',
    hint: 'The agent can read this project and prepare runs. Starting a run still needs approval.',
    confirmed: 'Access added',
  },
  slack_message: {
    label: 'Slack message to approve',
    confirm: 'Send',
    hint: 'Sends this text from your Slack account, once.',
    decline: 'Don’t send',
  },
}
const confirmation: RequestWording = {
  label: 'Confirmation',
  confirm: 'Confirm',
  hint: 'This confirmation grants no integration access.',
}

export function wordingOf(interaction: Interaction | null): RequestWording {
  return (interaction && wordings[interaction.kind]) ?? confirmation
}

const slackResults = {
  sent: 'Sent to Slack',
  failed: 'Slack did not send it',
  uncertain: 'May have been sent',
}

function answeredLabel(interaction: Interaction, response: NonNullable<Interaction['response']>): string {
  if (interaction.kind !== 'slack_message')
    return response.answer.confirmed ? (wordingOf(interaction).confirmed ?? 'Confirmed') : 'Declined'
  if (!response.answer.confirmed) return 'Not sent'
  const result = response.result as InteractionResults['slack_message'] | undefined
  if (result) return slackResults[result.status]
  return interaction.status === 'processing' ? 'Sending…' : 'Not sent'
}

const deliveries: { [Status in Interaction['delivery']['status']]?: string } = {
  accepted: 'Response saved and sent to the agent.',
  blocked: 'Response saved. The agent cannot continue in this conversation.',
  uncertain: 'Response saved. Agent continuation is unconfirmed.',
}

const ends: { [Status in Interaction['status']]?: readonly [string, string] } = {
  cancelled: ['Cancelled', 'This request is no longer active.'],
  expired: ['Expired', 'Ask the agent for a new request.'],
  failed: ['Failed', 'This request could not be completed.'],
}

/** What the card says above its title and at its foot. */
export function describeRequest(entry: InteractionEntry, standing: RequestStanding): { label: string; status: string } {
  const { interaction, loading, pending, uncertain, isStale } = entry
  if (!interaction) return { label: 'Agent request', status: loading ? 'Loading request…' : 'Request is unavailable.' }
  const { response, status } = interaction
  if (response) {
    const delivery = deliveries[interaction.delivery.status] ?? 'Response saved. Waiting to send it to the agent.'
    return { label: answeredLabel(interaction, response), status: delivery }
  }
  const end = ends[status]
  if (end) return { label: end[0], status: end[1] }
  const { label, hint } = wordingOf(interaction)
  const say = (text: string) => ({ label, status: text })
  if (status === 'processing') return say('Your response is being processed.')
  if (!standing.isLive) return say('Historical view · read only')
  if (pending) return say('Saving your decision…')
  if (uncertain) {
    const again = 'Your decision may have been saved. Check its status or retry the same decision.'
    return say(`${again} ${chosenNote(entry, { ...wordingOf(interaction), cancel: 'Cancel request' })}`)
  }
  if (isStale) return say('Refresh the request status before responding.')
  return say(
    standing.mayRespond || standing.mayCancel ? hint : 'You do not have permission to respond to this request.',
  )
}
