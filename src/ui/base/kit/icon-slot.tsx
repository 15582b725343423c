import { isValidElement, type ReactElement } from 'react'
import type { IconSize } from './core/control-sizes.ts'
import { Icon } from './icon.tsx'
import type { IconComponent } from './icons/define-icon.tsx'

/** An icon of the registry, or an element that is shown as it is, such as a logo. */
export type IconSource = IconComponent | ReactElement

export function IconSlot({ icon, size }: { icon: IconSource; size?: IconSize }) {
  return isValidElement(icon) ? icon : <Icon icon={icon as IconComponent} size={size} />
}
