import { Switch } from '@base-ui/react/switch'
import type { ComponentProps } from 'react'
import { mergeClassNames } from '#ui/base/kit/core/merge-class-names.ts'
import type { PartProps } from '#ui/base/kit/core/part-props.ts'
import { SelectContent, SelectItem, SelectRoot, SelectTrigger, SelectValue } from '#ui/base/kit/select-parts.tsx'
import { CardInferenceChip } from './marks.tsx'
import './controls.css'

export interface CardSelectOption {
  value: string
  label: string
  description?: string | undefined
  /** The agent would take this one. */
  recommended?: boolean | undefined
  disabled?: boolean | undefined
}

export interface CardSelectProps {
  options: readonly CardSelectOption[]
  value?: string | null | undefined
  onValueChange?: ((value: string) => void) | undefined
  placeholder?: string
  disabled?: boolean | undefined
  id?: string
  invalid?: boolean
  'aria-label'?: string
  'aria-labelledby'?: string
  'aria-describedby'?: string | undefined
}

export function CardSelect({
  options,
  value,
  onValueChange,
  placeholder,
  disabled = false,
  id,
  invalid,
  ...names
}: CardSelectProps) {
  const isOffered = options.some((option) => option.value === value)
  return (
    <SelectRoot<string>
      items={options}
      value={isOffered ? (value ?? null) : null}
      onValueChange={(next) => {
        if (next) onValueChange?.(next)
      }}
      disabled={disabled}
    >
      <SelectTrigger id={id} block aria-invalid={invalid || undefined} {...names} className="card-select">
        <SelectValue placeholder={placeholder} />
      </SelectTrigger>
      <SelectContent>
        {options.map(({ value: optionValue, label, description, recommended, disabled: isDisabled }) => (
          <SelectItem key={optionValue} value={optionValue} description={description} disabled={isDisabled ?? false}>
            {label}
            {recommended && (
              <>
                {' '}
                <CardInferenceChip>orlet suggests</CardInferenceChip>
              </>
            )}
          </SelectItem>
        ))}
      </SelectContent>
    </SelectRoot>
  )
}

export function CardSwitch({ className, ...props }: PartProps<typeof Switch.Root>) {
  return (
    <Switch.Root {...props} className={mergeClassNames('card-switch', className)}>
      <Switch.Thumb />
    </Switch.Root>
  )
}

export function CardInput({ invalid, className, ...props }: ComponentProps<'input'> & { invalid?: boolean }) {
  return <input {...props} aria-invalid={invalid || undefined} className={mergeClassNames('card-input', className)} />
}

/** Grows with its text, up to a limit. */
export function CardTextarea({ invalid, className, ...props }: ComponentProps<'textarea'> & { invalid?: boolean }) {
  return (
    <textarea
      rows={4}
      {...props}
      aria-invalid={invalid || undefined}
      className={mergeClassNames('card-input card-textarea', className)}
    />
  )
}
