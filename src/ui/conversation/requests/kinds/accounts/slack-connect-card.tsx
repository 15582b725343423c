import type { InteractionResults } from '#shared/records/interaction-response.ts'
import { CardIcon } from '../../../cards/kit/icon.tsx'
import { newWindow } from '../../../cards/kit/surface.tsx'
import type { RequestCardProps } from '../../parts/card-props.ts'
import { CancelButton, RequestButton } from '../../parts/request-button.tsx'
import { chosenNote } from '../../parts/response-texts.ts'
import { useAnswering } from '../../parts/use-answering.ts'
import { AccountFrame, accountOutcome, type AccountState } from './account-frame.tsx'

type SlackProps = RequestCardProps<'slack_connect'>

const provider = { toolkit: 'slack', name: 'Slack' }

function describe({ interaction, standing, entry }: SlackProps): AccountState {
  const outcome = accountOutcome(interaction, { approved: 'Slack connected', processing: 'Processing…' })
  if (outcome) return outcome
  const { description, slack } = interaction.payload
  if (!standing.isLive) return { line: 'Historical view · read only' }
  if (entry.pending) return { line: 'Saving…', glyph: 'run' }
  if (entry.uncertain) {
    const detail = chosenNote(entry, { confirm: 'Continue' })
    return { line: 'Response unconfirmed. Check status or retry.', detail, glyph: 'warn', isBad: true }
  }
  if (slack.account_connected) return { line: 'Your Slack account is connected', glyph: 'ok' }
  if (standing.mayConnect) {
    const hint = slack.workspace_name
      ? `Link your Slack account in ${slack.workspace_name}. This card updates when you finish.`
      : `Add the Quillmar app to your Slack workspace for ${slack.organization}. This card updates when you finish.`
    return { line: description, hint }
  }
  return {
    line: slack.workspace_name
      ? 'Slack setup is unavailable from this request.'
      : 'An organization admin needs to add the Quillmar app to Slack first.',
  }
}

/** The agent needs the organization's Slack, or the person's account in it. */
export function AgentSlackConnectCard(props: SlackProps) {
  const { interaction, standing, actions } = props
  const { response } = interaction
  const { slack } = interaction.payload
  const answering = useAnswering(props, () => false)
  const result = response?.result as InteractionResults['slack_connect'] | undefined
  const workspace = result?.workspace_name ?? slack.workspace_name
  const isConfirmed = response?.answer.confirmed === true
  return (
    <AccountFrame
      {...props}
      answering={answering}
      provider={provider}
      state={describe(props)}
      buttons={
        <>
          {standing.mayCancel && <CancelButton answering={answering} actions={actions} />}
          {standing.mayConnect && !slack.account_connected && (
            <a href={slack.connect_url} {...newWindow} className="card-button card-button-md card-button-default">
              {slack.workspace_name ? 'Connect Slack Account' : 'Set Up Slack'}
              <CardIcon name="out" size={12} />
            </a>
          )}
          {standing.mayRespond && (
            <RequestButton
              isEnabled
              onPress={() => answering.run(() => actions.decide({ operation: 'respond', confirmed: true }))}
            >
              Continue
            </RequestButton>
          )}
        </>
      }
      terms={{ Organization: slack.organization }}
      note="Slack sign-in happens in Slack’s own tab. To publish the agent in a channel, use its Slack settings."
    >
      {workspace && (standing.mayRespond || isConfirmed) && <p className="card-muted">Workspace: {workspace}</p>}
    </AccountFrame>
  )
}
