import { CardBanner } from '../../cards/kit/surface.tsx'
import type { RequestCardProps } from './card-props.ts'
import { RequestButton } from './request-button.tsx'
import type { Answering } from './use-answering.ts'

/** What went wrong, or that the agent asks something else than before. */
export function RequestProblem({ entry, answering }: Pick<RequestCardProps, 'entry'> & { answering: Answering }) {
  // Without a request, the card says in one sentence that there is none.
  if (entry.error !== null && entry.interaction) return <CardBanner>{entry.error}</CardBanner>
  if (!answering.hasChanged) return null
  return (
    <CardBanner tone="amber">
      <b>This request has changed.</b> Check it before you answer.
    </CardBanner>
  )
}

export interface RecoveryProps extends Pick<RequestCardProps, 'entry' | 'standing' | 'actions'> {
  answering: Answering
  retryLabel?: string
  refreshLabel?: string
  /** The outcome is still to come. */
  isWaiting?: boolean
}

/** The ways on when nobody knows how an answer stands. */
export function RecoveryButtons({
  entry: { interaction, loading, uncertain },
  standing,
  actions,
  answering,
  retryLabel = 'Retry same decision',
  refreshLabel = 'Refresh status',
  isWaiting = false,
}: RecoveryProps) {
  const isUnsettled = interaction?.delivery.status === 'uncertain'
  const canRefresh =
    standing.isLive && !standing.isSending && (standing.mustRefresh || uncertain || isWaiting || isUnsettled)
  return (
    <>
      {canRefresh && (
        <RequestButton variant="quiet" isEnabled={!loading} onPress={() => answering.run(actions.refresh)}>
          {refreshLabel}
        </RequestButton>
      )}
      {standing.mustSendAgain && (
        <RequestButton isEnabled onPress={() => answering.run(actions.retry)}>
          {retryLabel}
        </RequestButton>
      )}
    </>
  )
}
