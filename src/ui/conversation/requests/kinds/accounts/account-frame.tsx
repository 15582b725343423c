import { type ReactNode, useId } from 'react'
import type { Interaction } from '#shared/records/interaction.ts'
import { CardStatusLine } from '../../../cards/kit/footer.tsx'
import { type CardStatus, CardStatusGlyph } from '../../../cards/kit/status-glyph.tsx'
import { CardBanner } from '../../../cards/kit/surface.tsx'
import { ConnectionSetupCard } from '../../../integrations/connection-setup-card.tsx'
import type { RequestCardProps } from '../../parts/card-props.ts'
import { RecoveryButtons } from '../../parts/recovery.tsx'
import { AgentRequestDetails } from '../../parts/request-details.tsx'
import { RequestSurface } from '../../parts/request-frame.tsx'
import type { Answering } from '../../parts/use-answering.ts'

export interface AccountState {
  readonly line: string
  /** Stands behind the line. */
  readonly detail?: string | null | undefined
  readonly hint?: string | undefined
  readonly glyph?: CardStatus | undefined
  readonly isBad?: boolean
}

const endings: { [Status in Interaction['delivery']['status']]?: string } = {
  accepted: ' · sent to agent',
  blocked: ' · agent cannot continue here',
  uncertain: ' · agent continuation unconfirmed',
}

/** How the matter ended, or null while it is open. */
export function accountOutcome(
  interaction: Interaction,
  { approved, processing }: { readonly approved: string; readonly processing: string },
): AccountState | null {
  const { response, status, delivery } = interaction
  if (response) {
    const ending = endings[delivery.status] ?? ' · waiting for agent'
    const { confirmed } = response.answer
    return { line: (confirmed ? approved : 'Declined') + ending, glyph: confirmed ? 'ok' : 'skip' }
  }
  switch (status) {
    case 'awaiting_input':
      return null
    case 'expired':
      return { line: 'Expired · ask for a new request', glyph: 'skip' }
    case 'cancelled':
      return { line: 'Cancelled', glyph: 'skip' }
    case 'processing':
      return { line: processing, glyph: 'run' }
    default:
      return { line: 'Request could not be completed', glyph: 'fail' }
  }
}

export interface AccountFrameProps extends Pick<RequestCardProps, 'entry' | 'standing' | 'actions'> {
  interaction: Interaction
  answering: Answering
  provider: { readonly toolkit: string; readonly name: string }
  state: AccountState
  buttons: ReactNode
  terms: Readonly<Record<string, string | undefined>>
  note: string | null
  /** Stands below the state. */
  children?: ReactNode
}

/** The frame of the requests that lead to an account of the person. */
export function AccountFrame({
  interaction,
  entry,
  standing,
  actions,
  answering,
  provider,
  state: { line, detail, hint, glyph, isBad },
  buttons,
  terms,
  note,
  children,
}: AccountFrameProps) {
  const titleId = useId()
  return (
    <RequestSurface
      {...{ entry, standing, answering, titleId }}
      // People sign in with their own browser, which knows them.
      onOpenLink={undefined}
      className="request-setup"
      data-asking={standing.isAsking || undefined}
    >
      <ConnectionSetupCard
        provider={provider}
        titleId={titleId}
        actions={
          <>
            {buttons}
            <RecoveryButtons {...{ entry, standing, actions, answering }} refreshLabel="Check status" />
          </>
        }
      >
        {entry.error !== null && <CardBanner>{entry.error}</CardBanner>}
        <CardStatusLine
          tone={isBad ? 'danger' : 'quiet'}
          className="account-line"
          data-strong={(glyph && (hint !== undefined || standing.mayRespond)) || undefined}
        >
          {glyph && <CardStatusGlyph status={glyph} />}
          <span>
            {line} {detail && <span className="font-normal card-muted">{detail}</span>}
          </span>
        </CardStatusLine>
        {hint && <p className="card-muted">{hint}</p>}
        {children}
      </ConnectionSetupCard>
      <AgentRequestDetails interaction={interaction} terms={terms}>
        {interaction.payload.description && <p>{interaction.payload.description}</p>}
        {note && <p className="card-muted">{note}</p>}
      </AgentRequestDetails>
    </RequestSurface>
  )
}
