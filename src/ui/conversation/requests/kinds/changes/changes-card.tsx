import { useId, useState } from 'react'
import { flushSync } from 'react-dom'
import type { ChangesItem, ChangesSpec } from '#shared/records/changes.ts'
import { fillCountTemplate, joinWithAnd, withoutEnd } from '../../../cards/format/words.ts'
import { CardFold } from '../../../cards/frame/card-fold.tsx'
import { CardInferenceList } from '../../../cards/frame/inference-list.tsx'
import { CardChoiceGroup } from '../../../cards/kit/choices.tsx'
import { CardStatusPill } from '../../../cards/kit/marks.tsx'
import { CardBody, CardSubheading, CardTitle } from '../../../cards/kit/surface.tsx'
import type { RequestCardProps } from '../../parts/card-props.ts'
import { inOrder, keepPicks, lastPicks, sentPicks } from '../../parts/keep-picks.ts'
import { RequestButton } from '../../parts/request-button.tsx'
import { RequestSurface, SourceHeader } from '../../parts/request-frame.tsx'
import { RequestFooter, RequestOutcome, type RequestWords } from '../../parts/request-footer.tsx'
import { bylineOf, deliveryNoteOf, joinDetails } from '../../parts/response-texts.ts'
import { focusFirstPick, focusStatus, useAnswering } from '../../parts/use-answering.ts'
import { usePicks } from '../../parts/use-picks.ts'
import { ChangeItemRow } from './change-item.tsx'
import { foldChangeItems, initialTicks, lowerFirst, sharedChangeField } from './changes-model.ts'
import './changes.css'

const words: RequestWords = {
  subject: 'card',
  repeated: 'answer',
  verb: 'approve',
  sending: 'Sending your approval to orlet…',
}

/** The agent has prepared a write in another tool. The person ticks what is to happen. */
export function AgentChangesCard(props: RequestCardProps<'changes'>) {
  const { interaction, entry, standing, actions } = props
  const { response, capabilities } = interaction
  const { changes: spec, source_icon_url } = interaction.payload
  const { source, items, apply, noun, verb } = spec
  const titleId = useId()
  const own = usePicks(props, () => lastPicks(entry) ?? initialTicks(spec))
  const [isNudged, setNudged] = useState(false)
  /** The second press that something which cannot be undone needs, with the wish of the first. */
  const [confirming, setConfirming] = useState<{ alwaysAllow: boolean } | null>(null)
  const [isUnfolded, setUnfolded] = useState(false)
  const answering = useAnswering(props, ({ changes: before }) => {
    own.setPicks(keepPicks(own.picks, before.items, items, ({ id }) => id))
    setConfirming(null)
    return true
  })

  const chosen = response?.answer.choices ?? sentPicks(entry) ?? own.picks
  const ids = items.map(({ id }) => id)
  // A single write has no box to tick.
  const ticked = items.length === 1 && standing.isOpen ? ids : inOrder(chosen, ids)
  const losses = items.filter(({ id, irreversible }) => irreversible && ticked.includes(id))
  const isConfirming = confirming !== null && losses.length > 0
  const approveLabel = fillCountTemplate(apply.label, ticked.length, noun)
  const isConfirmed = response?.answer.confirmed === true

  const tick = (values: readonly string[]) => {
    own.pick(inOrder(values, ids))
    setNudged(false)
    setConfirming(null)
    answering.goOn()
  }
  const approve = (alwaysAllow: boolean) => {
    if (ticked.length === 0) {
      setNudged(true)
      // Until it is open, there is nothing to tick.
      flushSync(() => setUnfolded(true))
      focusFirstPick(answering.card.current?.querySelector<HTMLElement>('.change-items') ?? null)
    } else if (losses.length > 0 && !confirming) {
      setConfirming({ alwaysAllow })
      answering.letRead()
      focusStatus(answering.card.current)
    } else {
      answering.run(() => {
        setConfirming(null)
        return actions.decide({ operation: 'respond', confirmed: true, choices: ticked, action: apply.id, alwaysAllow })
      })
    }
  }

  return (
    <RequestSurface {...{ entry, standing, answering, titleId }} onOpenLink={props.onOpenLink}>
      <SourceHeader
        {...{ source, standing }}
        logo={source_icon_url}
        status={!isConfirmed && <CardStatusPill>Preview</CardStatusPill>}
      />
      <CardTitle
        id={titleId}
        count={
          items.length > 1 && (response === null || isConfirmed)
            ? `${ticked.length} of ${items.length} ticked`
            : undefined
        }
      >
        {spec.heading}
      </CardTitle>
      {spec.subheading && <CardSubheading>{spec.subheading}</CardSubheading>}
      <CardBody>
        <CardInferenceList items={spec.inference} />
        <CardChoiceGroup
          multiple
          value={ticked}
          onValueChange={tick}
          disabled={!standing.mayRespond}
          aria-label={`${noun.many} to ${verb.toLowerCase()}`}
          className="change-items"
        >
          <ChangeList {...{ spec, ticked, isUnfolded }} onUnfold={setUnfolded} />
        </CardChoiceGroup>
        <p className="card-fine">
          {spec.untouched} Uses <span className="card-mono">{apply.tool}</span>
        </p>
      </CardBody>
      {spec.footnote && <p className="card-footnote">{spec.footnote}</p>}
      {standing.isOpen ? (
        <RequestFooter
          {...props}
          answering={answering}
          words={words}
          tone={isConfirming && !isNudged ? 'danger' : 'quiet'}
          status={
            isNudged ? (
              <>
                <b>Tick at least one first.</b> Nothing is ticked, so nothing was sent.
              </>
            ) : isConfirming ? (
              <>
                <b>This cannot be undone.</b> It loses{' '}
                {joinWithAnd(losses.map(({ irreversible }) => withoutEnd(irreversible!.what_is_lost)))}. Press again to{' '}
                {verb.toLowerCase()} anyway.
              </>
            ) : (
              <>
                <b>{approveLabel}</b> runs as {apply.as}.
                {capabilities.can_always_allow &&
                  ' Always allow approves later writes like this without asking, except ones that can’t be undone.'}
              </>
            )
          }
          buttons={
            <>
              {isConfirming ? (
                <RequestButton variant="quiet" isEnabled onPress={() => answering.run(() => setConfirming(null))}>
                  Back
                </RequestButton>
              ) : (
                capabilities.can_always_allow && (
                  <RequestButton variant="quiet" isEnabled={standing.mayRespond} onPress={() => approve(true)}>
                    Always allow {apply.tool} as {apply.as}
                  </RequestButton>
                )
              )}
              <RequestButton
                variant={isConfirming ? 'danger' : 'default'}
                busy={standing.isSending}
                isEnabled={standing.mayRespond}
                onPress={() => approve(confirming?.alwaysAllow ?? false)}
              >
                {isConfirming ? `Yes, ${lowerFirst(approveLabel)}` : approveLabel}
              </RequestButton>
            </>
          }
        />
      ) : (
        <ChangesOutcome {...props} approveLabel={approveLabel} ticked={items.filter(({ id }) => ticked.includes(id))} />
      )}
    </RequestSurface>
  )
}

function ChangeList({
  spec: { items, noun, source },
  ticked,
  isUnfolded,
  onUnfold,
}: {
  spec: ChangesSpec
  ticked: readonly string[]
  isUnfolded: boolean
  onUnfold: (isOpen: boolean) => void
}) {
  const { shown, folded } = foldChangeItems(items)
  const field = sharedChangeField(items)
  const head = field !== null && (
    <div aria-hidden="true" className="change-columns">
      <span>{noun.one.charAt(0).toUpperCase() + noun.one.slice(1)}</span>
      <span>{field}</span>
    </div>
  )
  const list = (part: readonly ChangesItem[]) => (
    <ul>
      {part.map((item) => (
        <ChangeItemRow
          key={item.id}
          item={item}
          isTicked={ticked.includes(item.id)}
          isOnly={items.length === 1}
          isColumn={field !== null}
          readAt={source.read_at}
        />
      ))}
    </ul>
  )
  return (
    <>
      {shown.length > 0 && head}
      {shown.length > 0 && list(shown)}
      {folded.length > 0 && (
        <CardFold
          open={isUnfolded}
          onOpenChange={onUnfold}
          className="change-fold"
          summary={
            <span>
              {!isUnfolded && (
                <span className="card-muted">
                  {joinWithAnd(
                    folded.map(({ title }) => title),
                    3,
                  )}{' '}
                </span>
              )}
              <b>
                Show all {items.length} {noun.many}
              </b>
            </span>
          }
        >
          {shown.length === 0 && head}
          {list(folded)}
        </CardFold>
      )}
    </>
  )
}

function ChangesOutcome({
  interaction,
  entry,
  approveLabel,
  ticked,
}: RequestCardProps<'changes'> & { approveLabel: string; ticked: readonly ChangesItem[] }) {
  const { response, payload } = interaction
  const { apply } = payload.changes
  const isConfirmed = response?.answer.confirmed === true
  const titles = joinWithAnd(
    ticked.map(({ title }) => title),
    3,
  )
  return (
    <RequestOutcome
      {...{ interaction, entry }}
      confirmedGlyph="ok"
      answered={
        response && {
          isConfirmed,
          title: isConfirmed ? `Approved: ${approveLabel}` : 'Not approved',
          detail: joinDetails([
            payload.allowed_for_agent
              ? `Always allowed by ${payload.allowed_for_agent.granted_by}`
              : bylineOf(response),
            response.answer.always_allow && 'Always allowed from now on',
            isConfirmed ? `${titles} as ${apply.as}` : 'Nothing was written; they will answer in a message',
            isConfirmed && deliveryNoteOf(interaction, ', which runs the write'),
          ]),
        }
      }
      expiredDetail="Nothing was written."
      closedDetail="Nothing was written."
    />
  )
}
