import type { ReactNode } from 'react'
import type { Interaction } from '#shared/records/interaction.ts'
import { CardButton, CardButtonRow, CardFooter, CardResultFooter, CardStatusLine } from '../../cards/kit/footer.tsx'
import { CardBanner } from '../../cards/kit/surface.tsx'
import type { RequestCardProps } from './card-props.ts'
import { RequestButton } from './request-button.tsx'
import type { Answering } from './use-answering.ts'

type Card = Pick<RequestCardProps, 'entry' | 'standing' | 'actions'> & {
  interaction: Pick<Interaction, 'status' | 'response' | 'capabilities'>
  answering: Answering
}

export interface RequestWords {
  /** "question" or "card". */
  readonly subject: string
  /** "choice" or "answer". */
  readonly repeated: string
  /** What a person does who may: "answer" or "approve". */
  readonly verb: string
  readonly sending: string
}

export interface RequestFooterProps extends Card {
  words: RequestWords
  /** What the person is about to send. */
  status: ReactNode
  tone?: 'quiet' | 'danger'
  hint?: ReactNode
  /** In place of "Answer in a message". */
  dismissLabel?: string | undefined
  /** Further ways to answer, and the main button last. They give way to "Send again". */
  buttons: ReactNode
}

/** The foot of a request that can still be answered: what is wrong, what would be sent, and the buttons. */
export function RequestFooter({
  words,
  status,
  tone = 'quiet',
  hint,
  dismissLabel,
  buttons,
  ...card
}: RequestFooterProps) {
  const { standing, actions, answering, interaction, entry } = card
  const mayEverAnswer = standing.isLive && interaction.capabilities.can_respond
  const dismiss = dismissLabel ?? 'Answer in a message'
  const hasDeclined = entry.answer?.confirmed === false && (standing.isSending || standing.mustSendAgain)
  const isQuiet = !mayEverAnswer || standing.isSending || hasDeclined
  const line = () => {
    if (!mayEverAnswer) return refusalOf(standing.isLive, words)
    if (!hasDeclined) return standing.isSending ? words.sending : status
    return (
      <>
        Your answer: <b>{dismiss}</b>
      </>
    )
  }
  return (
    <CardFooter className="request-foot" data-asking={standing.isAsking || undefined}>
      <RequestBanner {...card} words={words} />
      <CardStatusLine tone={isQuiet ? 'quiet' : tone} hint={!isQuiet && hint}>
        <span>{line()}</span>
      </CardStatusLine>
      {mayEverAnswer && (
        <CardButtonRow>
          <RequestButton
            variant="quiet"
            isEnabled={standing.mayRespond}
            onPress={() =>
              answering.run(() => {
                if (dismissLabel === undefined) actions.writeMessage()
                return actions.decide({ operation: 'respond', confirmed: false })
              })
            }
          >
            {dismiss}
          </RequestButton>
          {standing.mustSendAgain ? (
            <CardButton onClick={() => answering.run(actions.retry)}>Send again</CardButton>
          ) : (
            buttons
          )}
        </CardButtonRow>
      )}
    </CardFooter>
  )
}

const refusalOf = (isLive: boolean, { verb }: RequestWords) =>
  isLive ? `Only people who can message this agent can ${verb}.` : 'Historical view · read only'

/** Says the one thing that the person should know before they answer. */
function RequestBanner({
  entry: { error, loading },
  standing,
  actions,
  answering,
  words: { subject, repeated },
}: Card & { words: RequestWords }) {
  if (!standing.isLive) return null
  if (standing.mustSendAgain) {
    return (
      <CardBanner>
        <b>Your answer may already have been saved.</b> Send again to check; it sends the same {repeated} and cannot
        answer twice.
      </CardBanner>
    )
  }
  if (standing.mustRefresh) {
    const refresh = (
      <RequestButton size="sm" variant="quiet" isEnabled={!loading} onPress={() => answering.run(actions.refresh)}>
        Refresh
      </RequestButton>
    )
    return (
      <CardBanner tone="amber" action={refresh}>
        <b>This {subject} may have changed.</b> Refresh it before answering. {error}
      </CardBanner>
    )
  }
  if (error !== null) return <CardBanner tone="amber">{error}</CardBanner>
  if (!answering.hasChanged) return null
  return (
    <CardBanner tone="amber">
      <b>This {subject} has changed.</b> Check it before you answer.
    </CardBanner>
  )
}

export interface OutcomeProps extends Pick<Card, 'interaction' | 'entry'> {
  /** For a request that somebody has answered. */
  answered: { readonly isConfirmed: boolean; readonly title: string; readonly detail: string } | null
  /** The glyph of a confirmed answer. */
  confirmedGlyph?: 'selected' | 'ok'
  /** What it means that nobody answered in time, or at all. */
  expiredDetail: string
  closedDetail: string
}

/** The foot of a request that is over. */
export function RequestOutcome({
  interaction,
  entry,
  answered,
  confirmedGlyph = 'selected',
  expiredDetail,
  closedDetail,
}: OutcomeProps) {
  const hasExpired = interaction.status === 'expired'
  const result = answered
    ? { ...answered, status: answered.isConfirmed ? confirmedGlyph : ('skip' as const) }
    : {
        status: 'skip' as const,
        title: hasExpired ? 'Expired without an answer' : 'Closed without an answer',
        detail: hasExpired ? expiredDetail : closedDetail,
      }
  return (
    <>
      {entry.error !== null && (
        <div className="request-notice">
          <CardBanner tone="amber">{entry.error}</CardBanner>
        </div>
      )}
      <CardResultFooter status={result.status} title={result.title} detail={result.detail} />
    </>
  )
}
