import { type CSSProperties, useRef } from 'react'
import { mergeClassNames } from './core/merge-class-names.ts'
import type { PartProps } from './core/part-props.ts'
import { disabledState } from './core/states.ts'
import { useMountEffect } from './core/use-mount-effect.ts'
import { InputBase, type InputBaseProps, type InputVariant } from './input.tsx'
import { inputStyles } from './input-styles.ts'

const variants: Record<InputVariant, string> = {
  field: `${inputStyles.base} ${inputStyles.focus} px-3 py-1.5 placeholder:text-fg-subtle`,
  soft: `${inputStyles.soft} field-sizing-content min-h-16 px-2.5 py-2 leading-copy placeholder:text-fg-muted`,
  bare: 'w-full border-0 bg-transparent p-1 text-ui-md leading-copy text-fg outline-none placeholder:text-fg-muted pointer-coarse:text-ui-field',
}

export interface TextareaProps extends Omit<PartProps<'textarea'>, 'defaultValue' | 'rows'> {
  defaultValue?: string
  /** Grows and shrinks with the text, between the two numbers of rows. */
  autoSize?: boolean
  minRows?: number
  maxRows?: number
  onValueChange?: (value: string) => void
  invalid?: boolean
  variant?: InputVariant
}

export function Textarea({
  autoSize = true,
  minRows = 3,
  maxRows,
  onValueChange,
  invalid,
  variant = 'field',
  className,
  style,
  ...props
}: TextareaProps) {
  const field = useRef<HTMLTextAreaElement>(null)
  useMountEffect(() => {
    // The browser would have the person write on before what stands there.
    if (props.autoFocus) field.current?.setSelectionRange(field.current.value.length, field.current.value.length)
  })
  const rowLimits = autoSize
    ? ({
        ...(variant !== 'soft' && { '--tui-min-rows': minRows }),
        ...(maxRows !== undefined && { '--tui-max-rows': maxRows }),
      } as CSSProperties)
    : undefined
  return (
    <InputBase
      render={<textarea ref={field} rows={minRows} />}
      aria-invalid={invalid || undefined}
      onValueChange={onValueChange && ((value) => onValueChange(value))}
      className={mergeClassNames(
        'min-w-0 resize-none wrap-break-word placeholder:opacity-100',
        variants[variant],
        autoSize && 'field-sizing-content',
        autoSize && variant !== 'soft' && 'min-h-[calc(var(--tui-min-rows)*1lh+14px)]',
        autoSize && maxRows !== undefined && 'max-h-[calc(var(--tui-max-rows)*1lh+14px)]',
        !autoSize && 'resize-y',
        disabledState,
        className,
      )}
      style={{ ...rowLimits, ...style }}
      {...(props as InputBaseProps)}
    />
  )
}
