import { useState } from 'react'
import type { RecordsAction } from '#shared/records/cards/records.ts'
import { fillCountTemplate, joinWithAnd } from '../../../cards/format/words.ts'
import { chooseRecordsLayout } from '../../../cards/records/choose-layout.ts'
import { recordTitle } from '../../../cards/records/record-title.ts'
import { OrletRecordsCard } from '../../../cards/records/records-card.tsx'
import type { RequestCardProps } from '../../parts/card-props.ts'
import { inOrder, keepPicks, lastPicks, sentPicks } from '../../parts/keep-picks.ts'
import { RequestButton } from '../../parts/request-button.tsx'
import { RequestFooter, RequestOutcome, type RequestWords } from '../../parts/request-footer.tsx'
import { bylineOf, deliveryNoteOf, joinDetails } from '../../parts/response-texts.ts'
import { focusFirstPick, useAnswering } from '../../parts/use-answering.ts'
import { usePicks } from '../../parts/use-picks.ts'

const words: RequestWords = {
  subject: 'card',
  repeated: 'answer',
  verb: 'answer',
  sending: 'Sending your answer to orlet…',
}

/** The agent shows what it has read, and what it can do next with it. */
export function AgentRecordsCard(props: RequestCardProps<'records'>) {
  const { interaction, entry, standing, actions, onOpenLink, library } = props
  const { response, payload } = interaction
  const { records: spec, source_icon_url } = payload
  const { records, noun, select } = spec
  const own = usePicks(props, () => lastPicks(entry) ?? [])
  const [isNudged, setNudged] = useState(false)
  const answering = useAnswering(props, ({ records: before }) => {
    own.setPicks(keepPicks(own.picks, before.records, records, ({ id }) => id))
    return true
  })

  const ids = records.map(({ id }) => id)
  const isSingle = chooseRecordsLayout(spec) === 'card'
  const chosen = response?.answer.choices ?? (isSingle ? ids : (sentPicks(entry) ?? own.picks))
  const selection = inOrder(chosen, ids)
  const isMultiple = select === 'multiple'
  const canSelect = !isSingle && (isMultiple || select === 'single')
  const titles = joinWithAnd(
    records.filter(({ id }) => selection.includes(id)).map((record) => recordTitle(spec, record).trim() || record.id),
    3,
  )
  const labelOf = ({ label, needs_selection }: RecordsAction, count = selection.length) =>
    fillCountTemplate(label, needs_selection ? count : 0, noun)

  const press = (action: RecordsAction) => {
    if (action.needs_selection && selection.length === 0) {
      setNudged(true)
      return focusFirstPick(answering.card.current?.querySelector<HTMLElement>('.card-choices') ?? null)
    }
    const choices = action.needs_selection ? selection : []
    answering.run(() => actions.decide({ operation: 'respond', confirmed: true, choices, action: action.id }))
  }

  const answeredAction = spec.actions.find(({ id }) => id === response?.answer.action)
  const footer = standing.isOpen ? (
    <RequestFooter
      {...props}
      answering={answering}
      words={words}
      status={
        isNudged ? (
          <>
            <b>{isMultiple ? 'Tick at least one first.' : 'Tick one first.'}</b> Nothing is ticked, so nothing was sent.
          </>
        ) : isSingle ? (
          `Ask orlet about this ${noun.one}.`
        ) : selection.length > 0 ? (
          <>
            <b>{titles}</b> ticked
          </>
        ) : canSelect ? (
          isMultiple ? (
            `Tick the ${noun.many} to act on.`
          ) : (
            `Tick one ${noun.one} to act on.`
          )
        ) : (
          'Ask orlet what to do next.'
        )
      }
      buttons={spec.actions.map((action, index) => (
        <RequestButton
          key={action.id}
          // One button leads; the others stand back.
          className={index < spec.actions.length - 1 ? 'request-second' : ''}
          busy={standing.isSending && entry.answer?.action === action.id}
          isEnabled={standing.mayRespond}
          onPress={() => press(action)}
        >
          {labelOf(action)}
        </RequestButton>
      ))}
    />
  ) : (
    <RequestOutcome
      {...{ interaction, entry }}
      answered={
        response && {
          isConfirmed: answeredAction !== undefined,
          title: answeredAction
            ? `Asked orlet: ${labelOf(answeredAction, response.answer.choices?.length)}`
            : 'Answered in a message instead',
          detail: joinDetails([bylineOf(response), answeredAction && !isSingle && titles, deliveryNoteOf(interaction)]),
        }
      }
      expiredDetail="Ask orlet again if it still matters."
      closedDetail="Nothing was sent to orlet."
    />
  )

  return (
    <OrletRecordsCard
      ref={answering.card}
      spec={spec}
      sourceIcon={source_icon_url}
      onOpenLink={onOpenLink}
      library={library}
      selection={
        canSelect
          ? {
              multiple: isMultiple,
              value: selection,
              disabled: !standing.mayRespond,
              label: `Choose ${noun.many}`,
              onValueChange(values) {
                own.pick(inOrder(values, ids))
                setNudged(false)
                answering.goOn()
              },
            }
          : undefined
      }
      footer={footer}
    />
  )
}
