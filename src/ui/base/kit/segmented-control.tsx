import { Field as HeadlessField } from '@base-ui/react/field'
import { Radio } from '@base-ui/react/radio'
import { RadioGroup } from '@base-ui/react/radio-group'
import { use, useState, type CSSProperties, type ReactNode } from 'react'
import { mergeClassNames } from './core/merge-class-names.ts'
import type { PartProps } from './core/part-props.ts'
import { disabledState, focusOutline } from './core/states.ts'
import { FieldContext } from './field.tsx'
import { IconSlot, type IconSource } from './icon-slot.tsx'

export interface SegmentOption<Value extends string = string> {
  value: Value
  label: ReactNode
  icon?: IconSource
  disabled?: boolean
  'aria-label'?: string
}

const itemSizes = {
  sm: 'h-control-xs px-2.5 text-ui-compact',
  md: 'h-control-sm px-3 text-ui-md',
}

type GroupProps = Omit<PartProps<typeof RadioGroup>, 'value' | 'defaultValue' | 'onValueChange' | 'children'>

export interface SegmentedControlProps<Value extends string> extends GroupProps {
  options: readonly SegmentOption<Value>[]
  value?: Value | null
  defaultValue?: Value
  onValueChange?: (value: Value, details: RadioGroup.ChangeEventDetails) => void
  size?: keyof typeof itemSizes
  block?: boolean
  layout?: 'row' | 'stacked'
  tone?: 'sunken' | 'muted'
}

export function SegmentedControl<Value extends string>({
  options,
  value,
  defaultValue,
  onValueChange,
  size = 'md',
  block,
  layout = 'row',
  tone = 'sunken',
  className,
  ...props
}: SegmentedControlProps<Value>) {
  const [ownValue, setOwnValue] = useState(defaultValue)
  const current = value === undefined ? ownValue : value
  const selected = options.findIndex((option) => option.value === current)
  const stacked = layout === 'stacked'
  const sunken = tone === 'sunken'

  return (
    <RadioGroup<Value | null>
      value={current ?? null}
      onValueChange={(next, details) => {
        if (next === null) return
        setOwnValue(next)
        onValueChange?.(next, details)
      }}
      className={mergeClassNames(
        'relative isolate max-w-full grid-flow-col rounded-md',
        sunken ? 'auto-cols-fr bg-surface-sunken p-0.5' : 'justify-start gap-1 rounded-lg bg-selected p-1',
        block ? 'grid w-full auto-cols-fr' : 'inline-grid',
        className,
      )}
      {...props}
    >
      {sunken && (
        <span
          aria-hidden
          style={{ '--segment-count': options.length, '--segment-index': Math.max(selected, 0) } as CSSProperties}
          className={mergeClassNames(
            'absolute inset-y-0.5 left-0.5 -z-1 w-[calc((100%-4px)/var(--segment-count))] translate-x-[calc(var(--segment-index)*100%)] rounded-sm bg-bg shadow-lift-sm transition-[translate,opacity] duration-move ease-ui-out motion-reduce:transition-none dark:bg-surface-pressed',
            selected < 0 && 'opacity-0',
          )}
        />
      )}
      {options.map((option) => (
        <OptionFrame key={option.value}>
          <Radio.Root
            value={option.value}
            disabled={option.disabled}
            aria-label={option['aria-label']}
            className={mergeClassNames(
              'flex min-w-0 cursor-pointer items-center justify-center gap-1.5 rounded-sm font-medium text-fg-muted transition-[color,background-color] duration-hover ease-ui-out select-none hovered:text-fg data-checked:text-fg motion-reduce:transition-none',
              itemSizes[size],
              block && 'px-1.5',
              stacked && 'h-auto flex-col gap-1.5 py-2.5',
              !sunken && 'rounded-sm data-checked:bg-bg data-checked:shadow-lift-sm dark:data-checked:bg-line',
              focusOutline,
              disabledState,
            )}
          >
            {option.icon && <IconSlot icon={option.icon} size="sm" />}
            <span className="max-w-full truncate">{option.label}</span>
          </Radio.Root>
        </OptionFrame>
      ))}
    </RadioGroup>
  )
}

/**
 * Inside a field, an option without an item of its own would take the field's label for its own, and a press on that
 * label would choose the first option.
 */
function OptionFrame({ children }: { children: ReactNode }) {
  const { inside } = use(FieldContext)
  return inside ? <HeadlessField.Item className="contents">{children}</HeadlessField.Item> : children
}
