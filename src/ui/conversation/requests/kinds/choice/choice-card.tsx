import { type KeyboardEvent, useId, useRef, useState } from 'react'
import type { ChoicePayload } from '#shared/records/choice.ts'
import { CardChoiceGroup, CardChoiceRow, CardSegmented } from '../../../cards/kit/choices.tsx'
import { CardSelect } from '../../../cards/kit/fields.tsx'
import { CardInferenceChip, CardKey } from '../../../cards/kit/marks.tsx'
import { CardStatusGlyph } from '../../../cards/kit/status-glyph.tsx'
import { CardBody, CardHeader, CardSubheading, CardTitle } from '../../../cards/kit/surface.tsx'
import type { RequestCardProps } from '../../parts/card-props.ts'
import { inOrder, keepPicks, lastPicks, sentPicks } from '../../parts/keep-picks.ts'
import { RequestButton } from '../../parts/request-button.tsx'
import { RequestSurface, SourceHeader } from '../../parts/request-frame.tsx'
import { RequestFooter, RequestOutcome, type RequestWords } from '../../parts/request-footer.tsx'
import { bylineOf, deliveryNoteOf, joinDetails } from '../../parts/response-texts.ts'
import { focusFirstPick, useAnswering } from '../../parts/use-answering.ts'
import { usePicks } from '../../parts/use-picks.ts'
import { choicePresentation, restText } from './choice-model.ts'

const words: RequestWords = {
  subject: 'question',
  repeated: 'choice',
  verb: 'answer',
  sending: 'Sending your answer to orlet…',
}

/** The agent asks the person to pick one option, or several, before it continues. */
export function AgentChoiceCard(props: RequestCardProps<'choice'>) {
  const { interaction, entry, standing, actions } = props
  const { title, description, source, source_icon_url, choice } = interaction.payload
  const { options, multiple } = choice
  const titleId = useId()
  const controls = useRef<HTMLDivElement>(null)
  const own = usePicks(props, () => lastPicks(entry) ?? [])
  const [isNudged, setNudged] = useState(false)
  const answering = useAnswering(props, ({ choice: before }) => {
    own.setPicks(keepPicks(own.picks, before.options, options, ({ value }) => value))
    return true
  })

  const offered = options.map(({ value }) => value)
  const selection = inOrder(sentPicks(entry) ?? own.picks, offered)
  const presentation = choicePresentation(choice)
  const hasShortcuts = presentation === 'rows' && !multiple && options.length <= 9

  const pick = (values: readonly string[]) => {
    own.pick(inOrder(values, offered))
    setNudged(false)
    answering.goOn()
  }
  const submit = () => {
    if (selection.length > 0)
      return answering.run(() => actions.decide({ operation: 'respond', confirmed: true, choices: selection }))
    setNudged(true)
    focusFirstPick(controls.current)
  }
  const onKeyDown = (event: KeyboardEvent) => {
    if (!standing.mayRespond || event.metaKey || event.ctrlKey || event.altKey) return
    const option = hasShortcuts && /^[1-9]$/.test(event.key) ? options[Number(event.key) - 1] : undefined
    if (option) {
      event.preventDefault()
      pick([option.value])
      controls.current?.querySelectorAll<HTMLElement>('[role=radio]')[Number(event.key) - 1]?.focus()
    } else if (event.key === 'Enter' && selection.length > 0 && isMark(event.target)) {
      event.preventDefault()
      submit()
    }
  }

  return (
    <RequestSurface {...{ entry, standing, answering, titleId }} onOpenLink={props.onOpenLink}>
      {source ? (
        <SourceHeader {...{ source, standing }} logo={source_icon_url} />
      ) : (
        <CardHeader tool="orlet" path="needs an answer before it continues" isAsking={standing.isAsking} />
      )}
      <CardTitle id={titleId}>{title}</CardTitle>
      {description && <CardSubheading>{description}</CardSubheading>}
      {standing.isOpen ? (
        <>
          <div ref={controls} className="request-picks" onKeyDown={onKeyDown}>
            <ChoiceControls
              {...{ choice, presentation, hasShortcuts, selection, titleId }}
              isEnabled={standing.mayRespond}
              onPick={pick}
            />
          </div>
          <RequestFooter
            {...props}
            answering={answering}
            words={words}
            status={<ChoiceStatus {...{ choice, selection, isNudged }} />}
            hint={
              hasShortcuts && standing.mayRespond && selection.length === 0 ? (
                <>
                  <CardKey>1</CardKey>–<CardKey>{options.length}</CardKey> pick
                </>
              ) : null
            }
            buttons={
              <RequestButton isEnabled={standing.mayRespond} busy={standing.isSending} onPress={submit}>
                {standing.isSending ? 'Sending' : choice.submit_label}
                {selection.length > 0 && standing.mayRespond && presentation !== 'menu' && (
                  <span aria-hidden="true" className="request-enter">
                    ↵
                  </span>
                )}
              </RequestButton>
            }
          />
        </>
      ) : (
        <ChoiceOutcome {...props} />
      )}
    </RequestSurface>
  )
}

const isMark = (target: EventTarget) =>
  target instanceof Element && target.closest('[role=radio], [role=checkbox]') !== null

interface ControlsProps {
  choice: ChoicePayload
  presentation: ReturnType<typeof choicePresentation>
  hasShortcuts: boolean
  selection: readonly string[]
  titleId: string
  isEnabled: boolean
  onPick: (values: readonly string[]) => void
}

function ChoiceControls({
  choice: { options, multiple },
  presentation,
  hasShortcuts,
  selection,
  titleId,
  isEnabled,
  onPick,
}: ControlsProps) {
  const one = { 'aria-labelledby': titleId, disabled: !isEnabled, value: selection[0] }
  if (presentation === 'segmented')
    return <CardSegmented {...one} options={options} onValueChange={(value) => onPick([value])} />
  if (presentation === 'menu')
    return <CardSelect {...one} options={options} placeholder="Choose one" onValueChange={(value) => onPick([value])} />
  return (
    <CardChoiceGroup
      multiple={multiple}
      value={selection}
      onValueChange={onPick}
      disabled={!isEnabled}
      aria-labelledby={titleId}
    >
      {options.map(({ value, label, description, recommended }, index) => (
        <CardChoiceRow
          key={value}
          multiple={multiple}
          value={value}
          label={label}
          description={description}
          badge={recommended && <CardInferenceChip>orlet suggests</CardInferenceChip>}
          shortcut={hasShortcuts && isEnabled && index + 1}
        />
      ))}
    </CardChoiceGroup>
  )
}

function ChoiceStatus({
  choice: { options, multiple },
  selection,
  isNudged,
}: {
  choice: ChoicePayload
  selection: readonly string[]
  isNudged: boolean
}) {
  if (selection.length > 0) {
    const labels = options.filter(({ value }) => selection.includes(value)).map(({ label }) => label)
    return (
      <>
        <b>{labels.join(', ')}</b> selected
      </>
    )
  }
  if (!isNudged) return 'Nothing is selected yet.'
  return (
    <>
      <b>{multiple ? 'Pick at least one first.' : 'Pick one first.'}</b> Nothing is selected, so nothing was sent.
    </>
  )
}

function ChoiceOutcome({ interaction, entry }: RequestCardProps<'choice'>) {
  const { response } = interaction
  const { choice } = interaction.payload
  const { options } = choice
  const values = (response?.answer.confirmed && response.answer.choices) || []
  const chosen = options.filter(({ value }) => values.includes(value))
  const [only] = chosen
  const rest = restText(choice, values)
  return (
    <>
      <CardBody className="request-chosen">
        {chosen.map(({ value, label, description }) => (
          <div key={value}>
            <CardStatusGlyph status="selected" label="Chosen" />
            <b>{label}</b>
            {description && <p className="card-muted">{description}</p>}
          </div>
        ))}
        {rest && <p className={chosen.length > 0 ? 'card-quiet' : 'card-muted'}>{rest}</p>}
      </CardBody>
      <RequestOutcome
        {...{ interaction, entry }}
        answered={
          response && {
            isConfirmed: chosen.length > 0,
            title:
              chosen.length > 1
                ? `Chose ${chosen.length} options`
                : only
                  ? `Chose “${only.label}”`
                  : 'Answered in a message instead',
            detail: joinDetails([
              bylineOf(response),
              chosen.length > 0 && `${chosen.length} of ${options.length} options`,
              deliveryNoteOf(interaction),
            ]),
          }
        }
        expiredDetail="Ask orlet again if it still matters."
        closedDetail="Nothing was sent to orlet."
      />
    </>
  )
}
