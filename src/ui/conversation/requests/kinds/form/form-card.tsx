import { type ReactNode, useCallback, useId, useLayoutEffect, useRef, useState } from 'react'
import { isObject } from '#shared/checks.ts'
import type { FormSpec } from '#shared/records/form-spec.ts'
import type { InteractionAnswer } from '#shared/records/interaction-response.ts'
import { useKeptState } from '#ui/base/common/kept-state.ts'
import { CardInferenceList } from '../../../cards/frame/inference-list.tsx'
import { CardChoiceGroup } from '../../../cards/kit/choices.tsx'
import { CardStatusPill } from '../../../cards/kit/marks.tsx'
import { CardBody, CardSubheading, CardTitle } from '../../../cards/kit/surface.tsx'
import type { RequestCardProps } from '../../parts/card-props.ts'
import { inOrder, keepPicks, lastPicks } from '../../parts/keep-picks.ts'
import { usePicks } from '../../parts/use-picks.ts'
import { RequestButton } from '../../parts/request-button.tsx'
import { RequestSurface, SourceHeader } from '../../parts/request-frame.tsx'
import { RequestFooter, RequestOutcome, type RequestWords } from '../../parts/request-footer.tsx'
import { bylineOf, deliveryNoteOf, joinDetails } from '../../parts/response-texts.ts'
import { type Answering, focusFirstPick, focusStatus, useAnswering } from '../../parts/use-answering.ts'
import { FormErrorSummary } from './form-errors.tsx'
import { FormFieldRow, FormReadRow } from './form-field-row.tsx'
import { FormItemRow } from './form-item-row.tsx'
import { formSubmitLabel, isTooLong, pathOf, valueOf } from './form-model.ts'
import {
  carryOver,
  collectValues,
  createFormState,
  editedValues,
  fillIn,
  type FormState,
  unfinishedField,
} from './form-state.ts'
import './form.css'

const words: RequestWords = {
  subject: 'card',
  repeated: 'answer',
  verb: 'approve',
  sending: 'Sending your approval to orlet…',
}

const keptAtFirst = ({ items = [] }: FormSpec) => items.filter(({ excluded }) => !excluded).map(({ id }) => id)

/** The agent has filled in what it will write. The person checks it, changes it, and sends exactly that. */
export function AgentFormCard(props: RequestCardProps<'form'>) {
  const { interaction, entry, standing, actions } = props
  const { form, source_icon_url } = interaction.payload
  const { source, items, noun, submit } = form
  const titleId = useId()
  const [state, setState] = useKeptState(interaction.payload, 'fields', () => {
    const left = actions.kept.get('fields')
    const first = createFormState(form, entry.answer)
    return isObject(left) ? fillIn(form, first, left.values, left.revision === interaction.revision) : first
  })
  const own = usePicks(props, () => (entry.answer?.items && lastPicks(entry)) ?? keptAtFirst(form))
  const [message, setMessage] = useState<ReactNode>(null)
  const [openItem, setOpenItem] = useState<string | null>(null)
  const [seenErrors, setSeenErrors] = useState(entry.fieldErrors)
  const answering = useAnswering(props, ({ form: before }) => {
    setState(carryOver(state, before, form))
    own.setPicks(keepPicks(own.picks, before.items ?? [], items ?? [], ({ id }) => id))
    return true
  })
  if (seenErrors !== entry.fieldErrors) {
    setSeenErrors(entry.fieldErrors)
    const paths = Object.keys(entry.fieldErrors ?? {})
    const wrong = items?.find(({ id }) => paths.some((path) => path.startsWith(`${id}/`)))
    if (wrong) setOpenItem(wrong.id)
  }

  const isBeingSent = entry.pending || entry.uncertain
  const sent = interaction.response?.answer ?? (isBeingSent && entry.answer?.confirmed ? entry.answer : null)
  const isConfirmed = interaction.response?.answer.confirmed === true
  const ids = items?.map(({ id }) => id) ?? []
  const kept = inOrder((sent?.confirmed && sent.choices) || (sent && !standing.isOpen ? [] : own.picks), ids)
  const submitLabel = formSubmitLabel(form, items ? kept.length : 1)

  // The rows keep this function, so that a letter in one of them concerns no other.
  const goOn = useRef(() => {})
  useLayoutEffect(() => {
    goOn.current = () => {
      if (message !== null) setMessage(null)
      actions.kept.set('fields', { revision: interaction.revision, values: editedValues(form, state) })
      answering.goOn()
    }
  })
  const onEdit = useCallback(() => goOn.current(), [])

  const refuse = (text: ReactNode) => {
    setMessage(text)
    focusStatus(answering.card.current)
  }
  const send = () => {
    if (items && kept.length === 0) {
      refuse(
        <>
          <b>Tick at least one first.</b> Nothing is ticked, so nothing was sent.
        </>,
      )
      return focusFirstPick(answering.card.current?.querySelector<HTMLElement>('.form-items') ?? null)
    }
    const unfinished = unfinishedField(form, state, kept)
    if (unfinished)
      return refuse(
        <>
          <b>{unfinished.label} is not finished.</b> Complete or empty it, then send again.
        </>,
      )
    const draft = items
      ? { items: kept.map((id) => ({ id, values: collectValues(form, state, id) })) }
      : { values: collectValues(form, state, null) }
    const answer: InteractionAnswer = { confirmed: true, action: submit.id, choices: kept, ...draft }
    if (isTooLong(answer))
      return refuse(
        <>
          <b>This is too long to send from the card.</b> Shorten it, or answer in a message.
        </>,
      )
    setOpenItem(null)
    answering.run(() =>
      actions.decide({ operation: 'respond', confirmed: true, choices: kept, action: submit.id, draft }),
    )
  }

  return (
    <RequestSurface {...{ entry, standing, answering, titleId }} onOpenLink={props.onOpenLink}>
      <SourceHeader
        {...{ source, standing }}
        logo={source_icon_url}
        status={!isConfirmed && <CardStatusPill>Draft</CardStatusPill>}
      />
      <CardTitle
        id={titleId}
        count={
          items && standing.isOpen
            ? `${kept.length} of ${items.length} ${noun?.many ?? ''} ticked`.replace('  ', ' ')
            : undefined
        }
      >
        {form.heading}
      </CardTitle>
      {form.subheading && <CardSubheading>{form.subheading}</CardSubheading>}
      <CardBody>
        <CardInferenceList items={form.inference} />
        {items ? (
          <CardChoiceGroup
            multiple
            value={kept}
            onValueChange={(values) => {
              own.pick(inOrder(values, ids))
              onEdit()
            }}
            disabled={!standing.mayRespond}
            aria-label={`${noun?.many ?? 'drafts'} to send`}
            className="form-items"
          >
            <ul>
              {items.map((item) => (
                <FormItemRow
                  key={item.id}
                  {...{ form, item, state, onEdit }}
                  sent={sent?.items?.find(({ id }) => id === item.id)?.values}
                  isKept={kept.includes(item.id)}
                  outcome={standing.isOpen ? null : isConfirmed && kept.includes(item.id) ? 'sent' : 'unsent'}
                  isEnabled={standing.mayRespond}
                  errors={entry.fieldErrors}
                  isOpen={openItem === item.id}
                  onOpen={(isOpen) => setOpenItem(isOpen ? item.id : null)}
                />
              ))}
            </ul>
          </CardChoiceGroup>
        ) : (
          <FormFields {...props} {...{ state, sent, onEdit }} />
        )}
      </CardBody>
      {form.footnote && <p className="card-footnote">{form.footnote}</p>}
      {standing.isOpen ? (
        <FormFooter {...props} {...{ answering, message, submitLabel, state }} onSend={send} />
      ) : (
        <RequestOutcome
          {...{ interaction, entry }}
          confirmedGlyph="ok"
          answered={
            interaction.response && {
              isConfirmed,
              title: isConfirmed ? `Approved: ${submitLabel}` : 'Not sent',
              detail: joinDetails([
                bylineOf(interaction.response),
                isConfirmed ? `as ${submit.as}` : 'Nothing was written; they will answer in a message',
                isConfirmed && deliveryNoteOf(interaction, ', which runs the write'),
              ]),
            }
          }
          expiredDetail="Nothing was written."
          closedDetail="Nothing was written."
        />
      )}
    </RequestSurface>
  )
}

/** The fields of a form without items: to fill in, or to read once they are sent. */
function FormFields({
  interaction,
  entry,
  standing,
  state,
  sent,
  onEdit,
}: RequestCardProps<'form'> & { state: FormState; sent: InteractionAnswer | null; onEdit: () => void }) {
  const { fields, source } = interaction.payload.form
  const isReadOnly = !standing.isOpen || entry.pending || entry.uncertain
  return (
    <div className="form-fields">
      {fields.map((field) => {
        const store = state.get(pathOf(null, field.key))!
        return isReadOnly ? (
          <FormReadRow
            key={field.key}
            field={field}
            value={sent?.values ? valueOf(sent.values, field.key) : store.getSnapshot().value}
            readAt={source.read_at}
          />
        ) : (
          <FormFieldRow
            key={field.key}
            field={field}
            store={store}
            errors={entry.fieldErrors?.[field.key]}
            isEnabled={standing.mayRespond}
            onEdit={onEdit}
          />
        )
      })}
    </div>
  )
}

function FormFooter({
  answering,
  message,
  submitLabel,
  state,
  onSend,
  ...props
}: RequestCardProps<'form'> & {
  answering: Answering
  message: ReactNode
  submitLabel: string
  state: FormState
  onSend: () => void
}) {
  const { entry, standing, interaction } = props
  const { form } = interaction.payload
  const { submit, secondary } = form
  const hasProblem = message !== null || entry.fieldErrors !== null
  return (
    <RequestFooter
      {...props}
      answering={answering}
      words={words}
      tone={hasProblem ? 'danger' : 'quiet'}
      status={
        message ??
        (entry.fieldErrors ? (
          <FormErrorSummary form={form} state={state} errors={entry.fieldErrors} />
        ) : (
          <>
            <b>{submitLabel}</b> calls <span className="card-mono">{submit.tool}</span> as {submit.as}, with exactly
            what is shown here.
          </>
        ))
      }
      dismissLabel={secondary?.[0]?.label}
      buttons={
        <RequestButton isEnabled={standing.mayRespond} busy={standing.isSending} onPress={onSend}>
          {submitLabel}
        </RequestButton>
      }
    />
  )
}
