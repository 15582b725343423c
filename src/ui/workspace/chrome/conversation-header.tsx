import type { ReactNode } from 'react'
import { mergeClassNames } from '#ui/base/kit/core/merge-class-names.ts'
import { VisuallyHidden } from '#ui/base/kit/text.tsx'

export interface ConversationHeaderProps {
  name: string
  title: ReactNode
  /** Takes the whole width when there is one. */
  tabs?: ReactNode
  back?: ReactNode
  actions?: ReactNode
}

/** Floats over the conversation, which scrolls away under it. */
export function ConversationHeader({ name, title, tabs, back, actions }: ConversationHeaderProps) {
  return (
    <header
      className={mergeClassNames(
        'desktop-drag @container/header absolute inset-x-0 top-0 z-31 px-3',
        'before:pointer-events-none before:absolute before:inset-x-0 before:top-0 before:-bottom-1 before:bg-linear-to-b before:from-bg before:from-72% before:to-transparent',
      )}
    >
      <VisuallyHidden as="h1">{name}</VisuallyHidden>
      <div
        className={mergeClassNames(
          'relative grid h-14 grid-cols-[auto_minmax(0,1fr)_auto] items-center gap-2',
          // Sides of equal width keep the title in the middle.
          '@min-[30rem]/header:grid-cols-[minmax(max-content,1fr)_minmax(0,auto)_minmax(max-content,1fr)]',
        )}
      >
        <div className="flex items-center gap-1 in-data-navigation-collapsed:in-data-[platform=darwin]:ps-8">
          {back}
        </div>
        <div className="flex min-w-0 items-center justify-center">{title}</div>
        <div className="flex items-center justify-end gap-1">{actions}</div>
      </div>
      {tabs}
    </header>
  )
}
