import type { Select as HeadlessSelect } from '@base-ui/react/select'
import type { ReactNode } from 'react'
import type { IconSource } from './icon-slot.tsx'
import {
  SelectContent,
  SelectGroup,
  SelectGroupLabel,
  SelectItem,
  SelectRoot,
  SelectSeparator,
  SelectTrigger,
  SelectValue,
  type SelectTriggerLook,
} from './select-parts.tsx'

export {
  SelectContent,
  SelectGroup,
  SelectGroupLabel,
  SelectItem,
  SelectRoot,
  SelectSeparator,
  SelectTrigger,
  SelectValue,
} from './select-parts.tsx'

export interface SelectOption<Value extends string = string> {
  value: Value
  label: ReactNode
  description?: ReactNode
  icon?: IconSource
  disabled?: boolean
}

export interface SelectOptionGroup<Value extends string = string> {
  label: ReactNode
  options: readonly SelectOption<Value>[]
}

type RootProps<Value extends string> = Omit<
  HeadlessSelect.Root.Props<Value>,
  'items' | 'multiple' | 'children' | 'onValueChange' | 'id'
>

export interface SelectProps<Value extends string> extends RootProps<Value>, SelectTriggerLook {
  options: readonly (SelectOption<Value> | SelectOptionGroup<Value>)[]
  placeholder?: ReactNode
  onValueChange?: (value: Value, details: HeadlessSelect.Root.ChangeEventDetails) => void
  id?: string
  className?: string
  'aria-label'?: string
  'aria-labelledby'?: string
  'aria-describedby'?: string
  'aria-invalid'?: boolean
}

/** A complete select made of plain data. */
export function Select<Value extends string>({
  options,
  placeholder,
  size,
  variant,
  shape,
  block,
  id,
  className,
  'aria-label': ariaLabel,
  'aria-labelledby': ariaLabelledBy,
  'aria-describedby': ariaDescribedBy,
  'aria-invalid': ariaInvalid,
  onValueChange,
  ...root
}: SelectProps<Value>) {
  const items = options.flatMap((entry) => ('options' in entry ? entry.options : [entry]))
  const offered = (value: Value | null | undefined) => items.find((item) => item.value === value)?.value ?? null
  // The primitives print a value that they find no label for. One that is no longer offered counts as none.
  const selection =
    root.value === undefined ? { defaultValue: offered(root.defaultValue) } : { value: offered(root.value) }

  return (
    <SelectRoot<Value>
      {...root}
      {...selection}
      items={items}
      onValueChange={(value, details) => {
        if (value !== null) onValueChange?.(value, details)
      }}
    >
      <SelectTrigger
        id={id}
        size={size}
        variant={variant}
        shape={shape}
        block={block}
        aria-label={ariaLabel}
        aria-labelledby={ariaLabelledBy}
        aria-describedby={ariaDescribedBy}
        aria-invalid={ariaInvalid || undefined}
        className={className}
      >
        <SelectValue placeholder={placeholder} />
      </SelectTrigger>
      <SelectContent>
        {options.map((entry, index) =>
          'options' in entry ? (
            <SelectGroup key={['group', ...entry.options.map((option) => option.value)].join('|')}>
              {index > 0 && <SelectSeparator />}
              <SelectGroupLabel>{entry.label}</SelectGroupLabel>
              {entry.options.map((option) => (
                <OptionItem key={option.value} {...option} />
              ))}
            </SelectGroup>
          ) : (
            <OptionItem key={entry.value} {...entry} />
          ),
        )}
      </SelectContent>
    </SelectRoot>
  )
}

function OptionItem({ label, ...option }: SelectOption) {
  return <SelectItem {...option}>{label}</SelectItem>
}
