import { Checkbox as HeadlessCheckbox } from '@base-ui/react/checkbox'
import { mergeClassNames } from './core/merge-class-names.ts'
import type { PartProps } from './core/part-props.ts'
import { disabledState, focusOutline } from './core/states.ts'

const tones = {
  default: `border-line-control bg-bg not-data-checked:not-data-indeterminate:hovered:border-fg-subtle ${focusOutline}`,
  neutral:
    'border-line-control bg-field duration-150 outline-none focus-visible:border-focus focus-visible:ring-3 focus-visible:ring-focus/50 aria-invalid:ring-3 aria-invalid:ring-tone-danger/20 dark:aria-invalid:ring-tone-danger/40',
}

export interface CheckboxProps extends PartProps<typeof HeadlessCheckbox.Root> {
  tone?: keyof typeof tones
}

export function Checkbox({ tone = 'default', className, ...props }: CheckboxProps) {
  return (
    <HeadlessCheckbox.Root
      className={mergeClassNames(
        'relative my-[calc((var(--text-ui-md--line-height)-var(--spacing-icon-md))/2)] inline-grid size-icon-md shrink-0 cursor-pointer place-items-center rounded-ui-xs border p-0 text-action-fg transition-[background-color,border-color,box-shadow] duration-hover ease-ui-out before:absolute before:-inset-[5px] motion-reduce:transition-none',
        tones[tone],
        'data-checked:border-action data-checked:bg-action data-indeterminate:border-action data-indeterminate:bg-action aria-invalid:border-tone-danger',
        disabledState,
        className,
      )}
      {...props}
    >
      <HeadlessCheckbox.Indicator
        className="group/indicator pointer-events-none"
        render={(indicator, { indeterminate }) => (
          <span {...indicator}>
            <svg viewBox="0 0 14 14" fill="none" stroke="currentColor" strokeWidth="2" className="size-icon-sm">
              <path
                strokeLinecap="round"
                strokeLinejoin="round"
                d={indeterminate ? 'M4 7h6' : 'm3.5 7.25 2.5 2.5 4.5-5.5'}
              />
            </svg>
          </span>
        )}
      />
    </HeadlessCheckbox.Root>
  )
}
