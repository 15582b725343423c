import { Field as HeadlessField } from '@base-ui/react/field'
import { createContext, use, type ReactNode, type Ref } from 'react'
import { hasContent } from './core/has-content.ts'
import { mergeClassNames } from './core/merge-class-names.ts'
import type { PartProps } from './core/part-props.ts'

type Orientation = 'vertical' | 'horizontal'

/** What the parts inside a field know about it. */
export const FieldContext = createContext({ inside: false, card: false, orientation: 'vertical' as Orientation })

const weights = { medium: 'font-medium', regular: 'font-normal' }
const textSizes = { sm: 'text-ui-sm', md: 'text-ui-md leading-copy' }
const labelLook = 'text-ui-md text-fg select-none data-disabled:opacity-50'

const cardLook =
  'w-full cursor-pointer rounded-lg border border-line p-2.5 transition-[background-color,border-color] duration-hover ease-ui-out select-none has-data-checked:border-action/30 has-data-checked:bg-action/5 data-disabled:cursor-not-allowed motion-reduce:transition-none dark:has-data-checked:border-action/20 dark:has-data-checked:bg-action/10'

export interface FieldProps extends PartProps<typeof HeadlessField.Root> {
  orientation?: Orientation
  label?: ReactNode
  description?: ReactNode
  error?: ReactNode
  /** In a horizontal field, whether the control comes after or before the texts. */
  controlPosition?: 'end' | 'start'
  /** A card is one bordered label: a press anywhere on it reaches its control. */
  variant?: 'default' | 'card'
}

export function Field({
  orientation = 'vertical',
  label,
  description,
  error,
  controlPosition = 'end',
  variant = 'default',
  invalid,
  className,
  children,
  ...props
}: FieldProps) {
  const horizontal = orientation === 'horizontal'
  const controlFirst = horizontal && controlPosition === 'start'
  const card = variant === 'card'

  const labelPart = hasContent(label) && <FieldLabel weight={controlFirst ? 'regular' : 'medium'}>{label}</FieldLabel>
  const descriptionPart = hasContent(description) && <FieldDescription>{description}</FieldDescription>
  const errorPart = hasContent(error) && <FieldError>{error}</FieldError>
  const texts = horizontal && (labelPart || descriptionPart || errorPart) && (
    <FieldContent>
      {labelPart}
      {descriptionPart}
      {errorPart}
    </FieldContent>
  )

  return (
    <FieldContext value={{ inside: true, card, orientation }}>
      <HeadlessField.Root
        data-orientation={orientation}
        invalid={invalid ?? hasContent(error)}
        render={card ? <label /> : undefined}
        className={mergeClassNames(
          'group/field flex min-w-0',
          horizontal ? 'flex-row items-center gap-2 has-[>[data-field-content]]:items-start' : 'flex-col gap-1.5',
          card && cardLook,
          className,
        )}
        {...props}
      >
        {horizontal ? (
          <>
            {!controlFirst && texts}
            {children}
            {controlFirst && texts}
          </>
        ) : (
          <>
            {labelPart}
            {descriptionPart}
            {children}
            {errorPart}
          </>
        )}
      </HeadlessField.Root>
    </FieldContext>
  )
}

export interface FieldLabelProps extends Omit<PartProps<typeof HeadlessField.Label>, 'ref'> {
  ref?: Ref<HTMLLabelElement>
  weight?: keyof typeof weights
}

export function FieldLabel({ weight = 'medium', render, nativeLabel, className, ...props }: FieldLabelProps) {
  const { inside, card, orientation } = use(FieldContext)
  const classes = mergeClassNames(
    labelLook,
    weights[weight],
    inside && orientation === 'horizontal' && 'grow',
    className,
  )
  if (!inside) return <label className={classes} {...props} />
  if (!card) return <HeadlessField.Label render={render} nativeLabel={nativeLabel} className={classes} {...props} />

  // The card is the label. A second label inside it would pass the press on once more.
  return (
    <HeadlessField.Label
      render={render ?? <span />}
      nativeLabel={false}
      className={classes}
      {...props}
      onClick={(event) => {
        event.preventBaseUIHandler()
        props.onClick?.(event)
      }}
    />
  )
}

export interface FieldDescriptionProps extends PartProps<typeof HeadlessField.Description> {
  size?: keyof typeof textSizes
}

export function FieldDescription({ size = 'sm', render, className, ...props }: FieldDescriptionProps) {
  const { inside } = use(FieldContext)
  const classes = mergeClassNames('text-fg-muted', textSizes[size], className)
  if (!inside) return <p className={classes} {...props} />
  return <HeadlessField.Description render={render} className={classes} {...props} />
}

export interface FieldErrorProps extends PartProps<typeof HeadlessField.Error> {
  size?: keyof typeof textSizes
}

export function FieldError({ size = 'sm', match, render, className, children, ...props }: FieldErrorProps) {
  const { inside } = use(FieldContext)
  const present = hasContent(children)
  const classes = mergeClassNames(
    'text-tone-danger transition-[opacity,translate] duration-hover ease-ui-out data-ending-style:opacity-0 motion-reduce:transition-none starting:-translate-y-0.5 starting:opacity-0',
    textSizes[size],
    className,
  )
  if (!inside) {
    return (
      present && (
        <div role="alert" className={classes} {...props}>
          {children}
        </div>
      )
    )
  }
  return (
    <HeadlessField.Error match={match ?? (present || undefined)} render={render} className={classes} {...props}>
      {present ? children : undefined}
    </HeadlessField.Error>
  )
}

/** A heading of a field whose control names itself. */
export function FieldTitle({ className, ...props }: PartProps<'div'>) {
  return (
    <div
      className={mergeClassNames(
        'flex items-center gap-1.5 text-ui-md font-medium text-fg group-data-disabled/field:opacity-50',
        className,
      )}
      {...props}
    />
  )
}

export function FieldContent({ className, ...props }: PartProps<'div'>) {
  return (
    <div
      data-field-content=""
      className={mergeClassNames('flex min-w-0 flex-1 flex-col gap-0.5', className)}
      {...props}
    />
  )
}

export function FieldGroup({ className, ...props }: PartProps<'div'>) {
  return <div className={mergeClassNames('flex w-full flex-col gap-4', className)} {...props} />
}

export interface LabelProps extends PartProps<'label'> {
  weight?: keyof typeof weights
}

/** Names a control that stands outside any field. */
export function Label({ weight = 'medium', className, ...props }: LabelProps) {
  return <label className={mergeClassNames(labelLook, weights[weight], className)} {...props} />
}
