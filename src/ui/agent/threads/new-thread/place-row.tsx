import { mergeClassNames } from '#ui/base/kit/core/merge-class-names.ts'
import { disabledState, focusOutlineInside } from '#ui/base/kit/core/states.ts'
import { Icon, type IconSource } from '#ui/base/kit/icon.tsx'
import { Check, ChevronRight } from '#ui/base/kit/icons/registry.ts'

export interface PlaceRowProps {
  icon: IconSource
  title: string
  description?: string | undefined
  isChosen?: boolean
  /** The row leads to a further question. */
  leadsOn?: boolean
  disabled?: boolean
  onChoose: () => void
}

/** One place where a thread can run. */
export function PlaceRow({ icon, title, description, isChosen, leadsOn, disabled, onChoose }: PlaceRowProps) {
  return (
    <button
      type="button"
      aria-pressed={isChosen ?? false}
      disabled={disabled}
      onClick={onChoose}
      className={mergeClassNames(
        'ms-5.5 flex h-7 w-[calc(100%-1.375rem)] cursor-pointer items-center gap-2 rounded-sm px-2 text-start hover:bg-surface-hover',
        isChosen && 'bg-selected hover:bg-selected',
        focusOutlineInside,
        disabledState,
      )}
    >
      <Icon icon={icon} size="sm" tone="muted" />
      <span className="max-w-3/4 shrink-0 truncate">{title}</span>
      <span title={description} className="min-w-0 flex-1 truncate text-ui-sm text-fg-subtle">
        {description}
      </span>
      {isChosen && !leadsOn && <Icon icon={Check} size="sm" />}
      {leadsOn && <Icon icon={ChevronRight} size="xs" tone="muted" />}
    </button>
  )
}
