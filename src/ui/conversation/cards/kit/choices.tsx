import { Checkbox } from '@base-ui/react/checkbox'
import { CheckboxGroup } from '@base-ui/react/checkbox-group'
import { Radio } from '@base-ui/react/radio'
import { RadioGroup } from '@base-ui/react/radio-group'
import { type ReactNode, useId } from 'react'
import { mergeClassNames } from '#ui/base/kit/core/merge-class-names.ts'
import type { PartProps } from '#ui/base/kit/core/part-props.ts'
import { CardKey } from './marks.tsx'
import './controls.css'

export interface CardChoiceMarkProps {
  multiple?: boolean
  value: string
  /** Names the mark where no visible label does. */
  label?: string
  labelledBy?: string
  describedBy?: string | undefined
  disabled?: boolean | undefined
}

/** A check box or a radio of the group around it. */
export function CardChoiceMark({
  multiple = false,
  value,
  label,
  labelledBy,
  describedBy,
  disabled = false,
}: CardChoiceMarkProps) {
  const props = { value, disabled, 'aria-label': label, 'aria-labelledby': labelledBy, 'aria-describedby': describedBy }
  if (!multiple) return <Radio.Root {...props} className="card-radio" />
  return (
    <Checkbox.Root {...props} className="card-check">
      <Checkbox.Indicator render={<svg viewBox="0 0 14 14" fill="none" stroke="currentColor" strokeWidth="2" />}>
        <path strokeLinecap="round" strokeLinejoin="round" d="m3.5 7.25 2.5 2.5 4.5-5.5" />
      </Checkbox.Indicator>
    </Checkbox.Root>
  )
}

export interface CardChoiceRowProps extends Pick<CardChoiceMarkProps, 'multiple' | 'value' | 'disabled'> {
  label: ReactNode
  description?: ReactNode
  /** Stands beside the label. */
  badge?: ReactNode
  shortcut?: ReactNode
}

export function CardChoiceRow({ multiple, value, label, description, badge, shortcut, disabled }: CardChoiceRowProps) {
  const id = useId()
  return (
    <label className="card-choice" data-disabled={disabled || undefined}>
      <CardChoiceMark
        multiple={multiple ?? false}
        value={value}
        labelledBy={`${id}-label`}
        describedBy={description ? `${id}-description` : undefined}
        disabled={disabled}
      />
      <span className="card-choice-text">
        <span className="card-choice-label">
          <b id={`${id}-label`}>{label}</b>
          {badge}
        </span>
        {description && <span id={`${id}-description`}>{description}</span>}
      </span>
      {shortcut && <CardKey>{shortcut}</CardKey>}
    </label>
  )
}

type GroupProps = Omit<PartProps<'div'>, 'defaultValue' | 'onChange'>

export interface CardChoiceGroupProps extends GroupProps {
  multiple?: boolean
  /** The chosen values. A single choice has at most one. */
  value: readonly string[]
  onValueChange?: ((value: string[]) => void) | undefined
  disabled?: boolean | undefined
}

/** Holds choice rows or marks: radios for a single choice, check boxes for several. */
export function CardChoiceGroup({
  multiple = false,
  value,
  onValueChange,
  disabled = false,
  className,
  ...props
}: CardChoiceGroupProps) {
  const classes = mergeClassNames('card-choices', className)
  if (multiple) {
    return (
      <CheckboxGroup
        {...props}
        value={[...value]}
        onValueChange={(next) => onValueChange?.(next)}
        disabled={disabled}
        className={classes}
      />
    )
  }
  return (
    <RadioGroup<string>
      {...props}
      value={value[0] ?? ''}
      onValueChange={(next) => onValueChange?.([next])}
      disabled={disabled}
      className={classes}
    />
  )
}

export interface CardSegment {
  value: string
  label: ReactNode
  description?: ReactNode
  disabled?: boolean
}

export interface CardSegmentedProps extends GroupProps {
  options: readonly CardSegment[]
  value?: string | null | undefined
  onValueChange?: ((value: string) => void) | undefined
  disabled?: boolean | undefined
}

/** A few short options side by side. */
export function CardSegmented({
  options,
  value,
  onValueChange,
  disabled = false,
  className,
  ...props
}: CardSegmentedProps) {
  return (
    <RadioGroup<string>
      {...props}
      value={value ?? ''}
      onValueChange={(next) => onValueChange?.(next)}
      disabled={disabled}
      className={mergeClassNames('card-segments', className)}
    >
      {options.map((option) => (
        <Radio.Root key={option.value} value={option.value} disabled={option.disabled ?? false}>
          <b>{option.label}</b>
          {option.description && <span>{option.description}</span>}
        </Radio.Root>
      ))}
    </RadioGroup>
  )
}
