import { type IconSize, iconSizes } from './core/control-sizes.ts'
import { mergeClassNames } from './core/merge-class-names.ts'
import type { IconComponent, IconProps } from './icons/define-icon.tsx'

export type { IconComponent as IconSource } from './icons/define-icon.tsx'

const tones = {
  inherit: '',
  muted: 'text-fg-muted',
  success: 'text-tone-success',
  live: 'text-live',
  warning: 'text-tone-warning',
  danger: 'text-tone-danger',
}

/** An icon in the text's colour. Without a label it is decoration and hidden from assistive technology. */
export function Icon({
  icon: Figure,
  size = 'md',
  tone = 'inherit',
  label,
  className,
  ...props
}: IconProps & { icon: IconComponent; size?: IconSize; tone?: keyof typeof tones; label?: string | undefined }) {
  const accessibility = label ? { role: 'img', 'aria-label': label } : { 'aria-hidden': true }
  return (
    <Figure
      {...accessibility}
      {...props}
      className={mergeClassNames('pointer-events-none shrink-0', iconSizes[size], tones[tone], className)}
    />
  )
}
