import type { ComponentProps, ReactNode } from 'react'
import { mergeClassNames } from './core/merge-class-names.ts'
import { disabledState, focusOutline } from './core/states.ts'
import { Icon } from './icon.tsx'
import type { IconComponent } from './icons/define-icon.tsx'
import { ChevronDown } from './icons/registry.ts'

export interface PillTriggerProps extends Omit<ComponentProps<'button'>, 'children'> {
  tone?: 'tinted' | 'plain'
  leading?: ReactNode
  label: ReactNode
  detail?: ReactNode
  trailingIcon?: IconComponent | null
}

const tones = {
  tinted: 'bg-surface hovered:bg-surface-hover',
  plain: 'hovered:bg-surface-hover opened:bg-surface-hover',
}

/** A rounded button that says what is chosen, and opens the choice. */
export function PillTrigger({
  tone = 'tinted',
  leading,
  label,
  detail,
  trailingIcon = ChevronDown,
  className,
  ...props
}: PillTriggerProps) {
  return (
    <button
      type="button"
      {...props}
      className={mergeClassNames(
        'inline-flex h-control-sm min-w-0 cursor-pointer @max-[18rem]/controls:max-w-[calc(100cqw-4.5rem)] items-center gap-1.5 rounded-full ps-2.5 pe-1.5 text-ui-compact text-fg-muted transition-colors duration-hover motion-reduce:transition-none',
        tones[tone],
        focusOutline,
        disabledState,
        className,
      )}
    >
      {leading}
      <span className="truncate font-medium text-fg">{label}</span>
      {detail && <span className="shrink-0 @max-[18rem]/controls:hidden">{detail}</span>}
      {trailingIcon && <Icon icon={trailingIcon} size="sm" />}
    </button>
  )
}
