import type { ReactNode, Ref } from 'react'
import { Button } from '#ui/base/kit/button.tsx'
import { mergeClassNames } from '#ui/base/kit/core/merge-class-names.ts'
import { Icon, type IconSource } from '#ui/base/kit/icon.tsx'
import { ChevronRight } from '#ui/base/kit/icons/registry.ts'

export const OpenThreadButton = ({ onClick }: { onClick: () => void }) => (
  <Button
    variant="ghost"
    size="compact"
    flush="start"
    trailingIcon={ChevronRight}
    className="self-start"
    onClick={onClick}
  >
    Open thread
  </Button>
)

const noticeTones = { warning: 'text-tone-warning', danger: 'text-tone-danger' }

export interface NoticeCardProps {
  ref?: Ref<HTMLElement>
  label: string
  icon: IconSource
  tone: keyof typeof noticeTones
  head: string
  source: string
  age: string | null
  action?: ReactNode
  children: ReactNode
}

/** The frame of what waits for the person. */
export function NoticeCard({ ref, label, icon, tone, head, source, age, action, children }: NoticeCardProps) {
  return (
    <section
      ref={ref}
      aria-label={label}
      tabIndex={-1}
      className="flex flex-col gap-2 rounded-xl border border-line bg-raised px-4 py-3 text-fg outline-none focus-visible:outline-2 focus-visible:outline-focus"
    >
      <div className={mergeClassNames('flex min-h-6 items-center gap-1.5 text-ui-compact', noticeTones[tone])}>
        <Icon icon={icon} size="sm" />
        <b className="font-medium whitespace-nowrap">{head}</b>
        <span className="min-w-0 flex-1 truncate text-fg-muted" title={source}>
          · {source}
        </span>
        {age && <span className="text-ui-sm text-fg-subtle tabular-nums">{age}</span>}
        {action}
      </div>
      {children}
    </section>
  )
}

/**
 * Asked before a card goes: gives what takes the focus to the one after it, or else the one before it, unless the person
 * has gone on elsewhere.
 */
export function focusNeighbourOf(card: HTMLElement | null): () => void {
  const neighbours = [card?.nextElementSibling, card?.previousElementSibling]
  const stack = card?.parentElement ?? null
  return () => {
    const { activeElement } = document
    if (!activeElement?.contains(stack) && !card?.contains(activeElement)) return
    const neighbour = neighbours.find((one) => one instanceof HTMLElement && one.isConnected)
    if (neighbour instanceof HTMLElement) neighbour.focus()
  }
}
