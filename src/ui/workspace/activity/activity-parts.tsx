import type { ReactNode } from 'react'
import { mergeClassNames } from '#ui/base/kit/core/merge-class-names.ts'
import { VisuallyHidden } from '#ui/base/kit/text.tsx'

const control =
  'cursor-pointer outline-none hover:bg-surface-hover focus-visible:outline-2 focus-visible:-outline-offset-2 focus-visible:outline-focus focus-visible:outline-solid'

export interface SectionProps {
  title: string
  detail?: string | undefined
  onOpenAll?: (() => void) | undefined
  children: ReactNode
}

export function Section({ title, detail, onOpenAll, children }: SectionProps) {
  return (
    <section aria-label={title} className="px-2 py-1">
      <h2 className="m-0 flex h-7 items-center gap-2 px-2 text-ui-sm font-normal text-fg-muted">
        {title}
        {detail && <span className="text-fg-subtle tabular-nums">{detail}</span>}
        <span aria-hidden className="h-px flex-1 bg-line-soft" />
        {onOpenAll && (
          <button
            type="button"
            onClick={onOpenAll}
            className={mergeClassNames('-me-1 min-h-6 min-w-6 rounded-sm px-1', control)}
          >
            All<VisuallyHidden> {title.toLowerCase()}</VisuallyHidden>
          </button>
        )}
      </h2>
      {children}
    </section>
  )
}

export interface LineProps {
  icon?: ReactNode
  title: string
  detail: ReactNode
  /** In place of the title. */
  tooltip?: string
  label?: string
  /** Absent where there is nothing to look at. */
  onOpen: (() => void) | undefined
}

export function Line({ icon, title, detail, tooltip = title, label, onOpen }: LineProps) {
  const content = (
    <>
      {icon && <span className="grid size-icon-sm shrink-0 place-items-center">{icon}</span>}
      <span dir="auto" className="min-w-0 truncate">
        {title}
      </span>
      <span className="ms-auto shrink-0 text-ui-sm whitespace-nowrap text-fg-subtle tabular-nums">{detail}</span>
    </>
  )
  const look = 'flex h-7 w-full min-w-0 items-center gap-2 rounded-sm px-2 text-start'
  if (!onOpen)
    return (
      <div title={tooltip} className={look}>
        {content}
      </div>
    )
  return (
    <button
      type="button"
      title={tooltip}
      aria-label={label}
      onClick={onOpen}
      className={mergeClassNames(look, control)}
    >
      {content}
    </button>
  )
}

export function Footer({ links }: { links: readonly (readonly [name: string, open: (() => void) | undefined])[] }) {
  const existing = links.filter(([, open]) => open)
  if (existing.length === 0) return null
  return (
    <nav aria-label="Open" className="mt-1 flex border-t border-line-soft p-1">
      {existing.map(([name, open]) => (
        <button
          key={name}
          type="button"
          onClick={open}
          className={mergeClassNames('h-8 flex-1 rounded-lg font-medium text-fg-muted', control)}
        >
          {name}
        </button>
      ))}
    </nav>
  )
}
