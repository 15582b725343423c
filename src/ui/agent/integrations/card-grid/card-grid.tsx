import { type ComponentProps, type ReactNode, useState } from 'react'
import { mergeClassNames } from '#ui/base/kit/core/merge-class-names.ts'
import type { SectionPlace } from './layout.ts'

export interface CardGridProps<T> {
  label?: string | undefined
  cards: readonly T[]
  keyOf: (card: T) => string
  columns: number
  rowHeight: number
  place: SectionPlace
  children: (card: T) => ReactNode
}

/** Cards of one height that share their lines. Those out of view leave only their room. */
export function CardGrid<T>({ label, cards, keyOf, columns, rowHeight, place, children }: CardGridProps<T>) {
  const [focused, setFocused] = useState<string | null>(null)
  const first = place.firstRow * columns
  const end = place.endRow * columns
  return (
    <ul
      aria-label={label}
      className="grid overflow-hidden rounded-xl border border-line-soft"
      style={{
        gridTemplateColumns: `repeat(${columns}, minmax(0, 1fr))`,
        gridTemplateRows: `repeat(${Math.ceil(cards.length / columns)}, ${rowHeight}px)`,
      }}
    >
      {cards.map((card, index) => {
        const key = keyOf(card)
        // The focus may not fall out of the page when its card is scrolled away.
        if ((index < first || index >= end) && key !== focused) return null
        return (
          <li
            key={key}
            aria-posinset={index + 1}
            aria-setsize={cards.length}
            className="-me-px -mb-px flex min-w-0 flex-col border-e border-b border-line-soft"
            style={{ gridRow: Math.floor(index / columns) + 1, gridColumn: (index % columns) + 1 }}
            onFocus={() => setFocused(key)}
            onBlur={() => setFocused(null)}
          >
            {children(card)}
          </li>
        )
      })}
    </ul>
  )
}

/** The inside of a card. */
export const CardBody = ({ className, ...props }: ComponentProps<'div'>) => (
  <div className={mergeClassNames('flex min-h-0 flex-1 flex-col px-4 pt-3.5 pb-2', className)} {...props} />
)
