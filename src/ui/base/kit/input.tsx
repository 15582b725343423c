import { Input as HeadlessInput } from '@base-ui/react/input'
import type { Ref } from 'react'
import { controlHeights, controlSizes, type ControlSize } from './core/control-sizes.ts'
import { mergeClassNames } from './core/merge-class-names.ts'
import type { PartProps } from './core/part-props.ts'
import { disabledState } from './core/states.ts'
import { inputStyles } from './input-styles.ts'

export type InputBaseProps = Omit<PartProps<typeof HeadlessInput>, 'ref' | 'size'> & {
  ref?: Ref<HTMLInputElement>
}

/**
 * The element of every text entry, without a look of its own. `render` makes it a text area. What stands in a field with
 * completion, the browser also writes into a file of its own, which outlives the sign-in.
 */
export function InputBase(props: InputBaseProps) {
  return <HeadlessInput autoComplete="off" {...props} />
}

export type InputVariant = 'field' | 'soft' | 'bare'

export interface InputLook {
  size?: ControlSize
  variant?: InputVariant
}

const fieldPadding = {
  sm: 'px-2 text-ui-sm pointer-coarse:text-ui-sm',
  md: 'px-3',
  lg: 'px-3',
}

export function inputClassNames({ size = 'md', variant = 'field' }: InputLook) {
  return mergeClassNames(
    'min-w-0 truncate placeholder:text-fg-subtle placeholder:opacity-100 file:me-2 file:h-full file:border-0 file:bg-transparent file:p-0 file:font-medium file:text-fg',
    variant === 'field' && [inputStyles.base, inputStyles.focus, controlSizes[size], fieldPadding[size]],
    variant === 'soft' && [inputStyles.soft, controlHeights[size], 'px-2.5 placeholder:text-fg-muted'],
    variant === 'bare' && 'flex-1 border-0 bg-transparent p-0 text-ui-sm leading-copy text-fg outline-none',
    disabledState,
  )
}

export type InputProps = InputBaseProps & InputLook & { invalid?: boolean }

export function Input({ size, variant, invalid, className, ...props }: InputProps) {
  return (
    <InputBase
      aria-invalid={invalid || undefined}
      className={mergeClassNames(
        inputClassNames({ size, variant }),
        props.type === 'color' && 'w-12 flex-none cursor-pointer p-1',
        className,
      )}
      {...props}
    />
  )
}
