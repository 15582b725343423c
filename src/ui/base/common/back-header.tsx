import type { ReactNode } from 'react'
import { IconButton } from '../kit/button.tsx'
import { iconRegistry } from '../kit/icons/registry.ts'
import { Text } from '../kit/text.tsx'
import { onFirstClick } from './first-click.ts'

export interface PanelBackHeaderProps {
  /** Where the button leads, as in "Back to threads". */
  label: string
  title: string
  detail?: ReactNode
  autoFocus?: boolean
  onBack: () => void
}

/** The head of a view that was opened from a list. */
export function PanelBackHeader({ label, title, detail, autoFocus, onBack }: PanelBackHeaderProps) {
  return (
    <div className="flex min-w-0 items-center gap-2">
      <IconButton
        icon={iconRegistry.ArrowLeft}
        label={`Back to ${label}`}
        size="compact"
        autoFocus={autoFocus}
        data-one-by-one
        onClick={onFirstClick(onBack)}
      />
      <div className="min-w-0 flex-1">
        <Text as="h2" weight="medium" truncate title={title}>
          {title}
        </Text>
        {detail && (
          <Text as="div" size="sm" tone="muted" truncate>
            {detail}
          </Text>
        )}
      </div>
    </div>
  )
}
