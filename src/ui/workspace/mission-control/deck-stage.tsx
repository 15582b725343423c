import { type ReactNode, useState } from 'react'
import { Keycap } from '#ui/base/kit/keycaps.tsx'
import { VisuallyHidden } from '#ui/base/kit/text.tsx'
import { type AttentionItem, bucketLabels } from './attention.ts'
import { TriageCard, type TriageCardProps } from './triage-card.tsx'

interface DeckStageProps extends Omit<TriageCardProps, 'isAlone'> {
  index: number
  count: number
}

/** The card on top of its deck, and how far down that is. */
export function DeckStage({ index, count, ...card }: DeckStageProps) {
  const label = bucketLabels[card.item.bucket]
  return (
    <>
      <div className="mb-2 flex h-5 items-center gap-3 text-ui-sm text-fg-muted tabular-nums">
        <span>
          {index + 1} of {count}
        </span>
        <span
          role="progressbar"
          aria-label={`${label}: card ${index + 1} of ${count}`}
          aria-valuemin={1}
          aria-valuemax={count}
          aria-valuenow={index + 1}
          className="h-0.5 flex-1 overflow-hidden rounded-full bg-line"
        >
          <span
            className="block h-full origin-left bg-fg transition-[scale] duration-move ease-ui-out motion-reduce:transition-none rtl:origin-right"
            style={{ scale: `${(index + 1) / count} 1` }}
          />
        </span>
        <span>{label}</span>
      </div>
      <div className="relative isolate mb-9 flex flex-1 flex-col">
        {count > 2 && <Layer className="translate-y-6 scale-x-90" />}
        {count > 1 && <Layer className="translate-y-3 scale-x-95" />}
        <TriageCard key={card.item.agentId} {...card} isAlone={count < 2} />
      </div>
      <CardChange item={card.item} place={`${index + 1} of ${count}`} />
      <p className="m-0 flex flex-wrap justify-center gap-x-4 gap-y-1 text-ui-sm text-fg-muted">
        <Hint keys={['J', 'K']}>move</Hint>
        <Hint keys={['Enter']}>open</Hint>
        {card.onMarkSeen && <Hint keys={['E']}>mark seen</Hint>}
        <Hint keys={['M']}>map</Hint>
        <Hint keys={['Esc']}>close</Hint>
      </p>
    </>
  )
}

/** Tells those who listen which card a key has brought up. What changes on the card itself is no news. */
function CardChange({ item, place }: { item: AttentionItem; place: string }) {
  const [shownId, setShownId] = useState(item.agentId)
  const [spoken, setSpoken] = useState('')
  if (shownId !== item.agentId) {
    setShownId(item.agentId)
    setSpoken(`${item.name}: ${item.reasons[0] ?? bucketLabels[item.bucket]}, ${place}`)
  }
  return <VisuallyHidden role="status">{spoken}</VisuallyHidden>
}

const Layer = ({ className }: { className: string }) => (
  <span
    aria-hidden
    className={`absolute inset-0 -z-1 rounded-xl border border-line bg-bg transition-[translate,scale] ${className}`}
  />
)

const Hint = ({ keys, children }: { keys: readonly string[]; children: ReactNode }) => (
  <span className="inline-flex items-center gap-1">
    {keys.map((key) => (
      <Keycap key={key}>{key}</Keycap>
    ))}{' '}
    {children}
  </span>
)
