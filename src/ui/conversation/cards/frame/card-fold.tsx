import type { ReactNode } from 'react'
import { CollapsiblePanel, CollapsibleRoot, CollapsibleTrigger } from '#ui/base/kit/collapsible.tsx'
import { mergeClassNames } from '#ui/base/kit/core/merge-class-names.ts'
import { CardIcon } from '../kit/icon.tsx'

export interface CardFoldProps {
  /** The row that opens and closes. */
  summary: ReactNode
  isOpenAtFirst?: boolean
  /** For a host that keeps the state itself. */
  open?: boolean
  onOpenChange?: (isOpen: boolean) => void
  /** Where the summary has a place of its own for it. */
  hasChevron?: boolean
  className?: string
  children: ReactNode
}

/** A row with more behind it. */
export function CardFold({
  summary,
  isOpenAtFirst = false,
  open,
  onOpenChange,
  hasChevron = true,
  className,
  children,
}: CardFoldProps) {
  const state = open === undefined ? { defaultOpen: isOpenAtFirst } : { open, onOpenChange: onOpenChange! }
  return (
    <CollapsibleRoot {...state}>
      <CollapsibleTrigger variant="plain" className={mergeClassNames('card-fold', className)}>
        {hasChevron && <FoldChevron />}
        {summary}
      </CollapsibleTrigger>
      <CollapsiblePanel timing="transcript">{children}</CollapsiblePanel>
    </CollapsibleRoot>
  )
}

export function FoldChevron() {
  return <CardIcon name="chevron-right" size={12} className="card-turn" />
}
