import { useState } from 'react'
import { CardBanner } from '../../../cards/kit/surface.tsx'
import type { RequestCardProps } from '../../parts/card-props.ts'
import { CancelButton, RequestButton } from '../../parts/request-button.tsx'
import { chosenNote } from '../../parts/response-texts.ts'
import { useAnswering } from '../../parts/use-answering.ts'
import { AccountFrame, accountOutcome, type AccountState } from './account-frame.tsx'

type ConnectionProps = RequestCardProps<'connection_connect' | 'connection_enable'>

function partsOf({ kind, payload }: ConnectionProps['interaction']) {
  if (kind === 'connection_connect') return payload
  const { connection, title } = payload
  return {
    connection,
    provider: { toolkit: connection.toolkit, name: title, organization: undefined },
    setup: undefined,
  }
}

function describe({ interaction, standing, entry }: ConnectionProps): AccountState {
  const outcome = accountOutcome(interaction, { approved: 'Access approved', processing: 'Processing decision…' })
  if (outcome) return outcome
  const { connection, setup } = partsOf(interaction)
  if (!standing.isLive) return { line: 'Historical view · read only' }
  if (entry.pending) return { line: connection ? 'Saving decision…' : 'Starting authorization…', glyph: 'run' }
  if (entry.uncertain) {
    const line = 'Decision unconfirmed. Check status or retry the same decision.'
    return { line, detail: chosenNote(entry, { confirm: 'Enable for agent' }), glyph: 'warn', isBad: true }
  }
  if (connection) {
    if (!interaction.capabilities.can_respond)
      return { line: 'This account cannot currently be enabled from this request.' }
    const line = connection.identity_label ? 'Account connected' : 'Connected · provider identity unavailable'
    return { line, detail: connection.identity_label, glyph: 'ok' }
  }
  const hint = 'Finish authorization in the provider tab.'
  switch (setup?.phase) {
    case 'authorizing':
      return { line: 'Connecting…', hint, glyph: 'run' }
    case 'consent_required':
      return { line: 'Waiting for authorization…', hint, glyph: 'run' }
    case 'retry_required':
      return { line: 'Authorization expired or was denied. Retry the same account.', glyph: 'fail', isBad: true }
  }
  if (interaction.capabilities.can_connect) return { line: interaction.payload.description }
  return { line: 'Connection setup is unavailable from this request.' }
}

/** The agent needs an account of the person: to be connected first, or to be allowed. */
export function AgentConnectionCard(props: ConnectionProps) {
  const { interaction, entry, standing, actions } = props
  const { provider, connection, setup } = partsOf(interaction)
  const [hasFailed, setFailed] = useState(false)
  // A sign-in goes on in its own tab, and the card follows it.
  const answering = useAnswering<object>(props, () => false)

  const signIn = () =>
    answering.run(async () => {
      setFailed(false)
      await actions.signIn().catch(() => setFailed(true))
    })
  const respond = (confirmed: boolean) => () => answering.run(() => actions.decide({ operation: 'respond', confirmed }))
  const isSigningIn = setup?.phase === 'authorizing' || setup?.phase === 'consent_required'
  return (
    <AccountFrame
      {...props}
      answering={answering}
      provider={provider}
      state={describe(props)}
      buttons={
        <>
          {standing.mayRespond && (
            <>
              <RequestButton variant="quiet" isEnabled onPress={respond(false)}>
                Decline
              </RequestButton>
              <RequestButton isEnabled onPress={respond(true)}>
                Enable for agent
              </RequestButton>
            </>
          )}
          {!standing.mayRespond && standing.mayCancel && <CancelButton answering={answering} actions={actions} />}
          {standing.isOpen && standing.isLive && !connection && isSigningIn && (
            <RequestButton
              variant="quiet"
              isEnabled={!entry.loading && !standing.isSending}
              onPress={() => answering.run(actions.refresh)}
            >
              Check connection
            </RequestButton>
          )}
          {standing.isOpen && standing.isLive && !connection && interaction.capabilities.can_connect && (
            <RequestButton isEnabled={standing.mayConnect} busy={standing.isSending} onPress={signIn}>
              {setup?.phase === 'retry_required' ? 'Retry connection' : 'Connect'}
            </RequestButton>
          )}
        </>
      }
      terms={{
        Organization: provider.organization,
        Account: connection?.name,
        'Account ID': connection?.id,
        Generation: connection && String(connection.generation),
        Toolkit: provider.toolkit,
      }}
      note={connection ? null : 'Credentials stay in the secure provider tab. Connecting does not enable agent access.'}
    >
      {hasFailed && standing.isOpen && !connection && (
        <CardBanner>Authorization could not be opened. Check connection status before retrying.</CardBanner>
      )}
      {standing.mayRespond && (
        <p className="card-muted">Allows all available tools, including actions that change data.</p>
      )}
    </AccountFrame>
  )
}
