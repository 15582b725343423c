import { Button as ButtonPrimitive } from '@base-ui/react/button'
import { Children, isValidElement, type ReactElement, type ReactNode } from 'react'
import {
  buttonBaseClasses,
  type ButtonSize,
  buttonSizes,
  type ButtonVariant,
  compactIconPadding,
  type IconButtonSize,
  iconButtonSizes,
  multilineHeights,
} from './button-variants.ts'
import { mergeClassNames } from './core/merge-class-names.ts'
import type { PartProps } from './core/part-props.ts'
import type { IconComponent } from './icons/define-icon.tsx'
import { Icon } from './icon.tsx'

export type ButtonProps = PartProps<typeof ButtonPrimitive> & {
  variant?: ButtonVariant
  size?: ButtonSize
  shape?: 'default' | 'pill'
  multiline?: boolean
  busy?: boolean
  icon?: IconComponent | undefined
  trailingIcon?: IconComponent | undefined
  block?: boolean
  flush?: 'start' | 'end' | undefined
}

export function Button({
  variant = 'secondary',
  size = 'md',
  shape = 'default',
  multiline = false,
  busy = false,
  icon,
  trailingIcon,
  block = false,
  flush,
  disabled = false,
  className,
  children,
  ...props
}: ButtonProps) {
  const { classes, icon: iconSize, start, end } = buttonSizes[size]
  const iconPadding = compactIconPadding[size]
  return (
    <ButtonPrimitive
      {...props}
      aria-busy={busy || undefined}
      disabled={disabled || busy}
      // The button that started the work keeps the keyboard's place while the work runs.
      focusableWhenDisabled={props.focusableWhenDisabled ?? busy}
      className={mergeClassNames(
        buttonBaseClasses(variant),
        variant === 'ghost' && 'text-[color:var(--control-ink,var(--color-fg))]',
        classes,
        iconPadding?.marked,
        icon && iconPadding?.start,
        trailingIcon && iconPadding?.end,
        variant === 'link' && 'h-auto px-0',
        multiline && ['h-auto justify-start py-2 text-start whitespace-normal', multilineHeights[size]],
        shape === 'pill' && 'rounded-full',
        block && 'w-full',
        flush === 'start' && start,
        flush === 'end' && end,
        busy && 'data-disabled:cursor-wait data-disabled:opacity-100',
        className,
      )}
    >
      {icon && <Icon icon={icon} size={iconSize} />}
      {variant === 'link' ? children : trimLabel(children)}
      {trailingIcon && <Icon icon={trailingIcon} size={iconSize} />}
    </ButtonPrimitive>
  )
}

/** Sets each run of plain text in a box of its own, because only such a box can be trimmed to the letters. */
function trimLabel(children: ReactNode): ReactNode {
  const pieces: ReactNode[] = []
  let text: string | null = null
  const endText = () => {
    if (text !== null) {
      pieces.push(
        <span key={`text-${pieces.length}`} className="text-trim">
          {text}
        </span>,
      )
    }
    text = null
  }
  for (const child of Children.toArray(children)) {
    if (typeof child === 'string' || typeof child === 'number') text = `${text ?? ''}${child}`
    else {
      endText()
      pieces.push(child)
    }
  }
  endText()
  return pieces
}

export type IconButtonProps = PartProps<typeof ButtonPrimitive> & {
  icon: IconComponent | ReactElement
  label: string
  variant?: ButtonVariant
  size?: IconButtonSize
  shape?: 'square' | 'circle'
  pressed?: boolean | undefined
}

export function IconButton({
  icon,
  label,
  variant = 'ghost',
  size = 'md',
  shape = 'square',
  pressed,
  className,
  children,
  ...props
}: IconButtonProps) {
  const { classes, icon: iconSize } = iconButtonSizes[size]
  return (
    <ButtonPrimitive
      title={label}
      aria-label={label}
      aria-pressed={pressed}
      {...props}
      className={mergeClassNames(
        buttonBaseClasses(variant),
        'shrink-0 p-0',
        classes,
        shape === 'circle' && 'rounded-full',
        pressed && 'bg-selected text-fg',
        className,
      )}
    >
      {isValidElement(icon) ? icon : <Icon icon={icon as IconComponent} size={iconSize} />}
      {children}
    </ButtonPrimitive>
  )
}
