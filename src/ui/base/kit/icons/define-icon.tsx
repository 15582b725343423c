import { HugeiconsIcon, type IconSvgElement } from '@hugeicons/react'
import type { ComponentType, Ref, SVGProps } from 'react'

export type IconProps = Omit<SVGProps<SVGSVGElement>, 'ref' | 'strokeWidth'> & { ref?: Ref<SVGSVGElement> | undefined }
export type IconComponent = ComponentType<IconProps>

/** Makes a component of a figure. The set draws strokes of 1.5 units, which are too thin at 16 px. */
export function defineIcon(figure: IconSvgElement, name: string): IconComponent {
  const Icon = (props: IconProps) => <HugeiconsIcon icon={figure} strokeWidth={2} {...props} />
  Icon.displayName = name
  return Icon
}
