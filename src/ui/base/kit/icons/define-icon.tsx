import { HugeiconsIcon, type IconSvgElement } from '@hugeicons/react'
import type { ComponentType, Ref, SVGProps } from 'react'

export type IconProps = Omit<SVGProps<SVGSVGElement>, 'ref' | 'strokeWidth'> & { ref?: Ref<SVGSVGElement> | undefined }
export type IconComponent = ComponentType<IconProps>

/** A text is a path with round ends and corners, as most have them. */
type Figure = readonly (IconSvgElement[number] | string)[]

/** Makes a component of a figure. The set draws strokes of 1.5 units, which are too thin at 16 px. */
export function defineIcon(strokes: Figure, name: string): IconComponent {
  const figure = strokes.map((stroke): IconSvgElement[number] =>
    typeof stroke === 'string'
      ? ['path', { d: stroke, strokeLinecap: 'round', strokeLinejoin: 'round', key: 'plain' }]
      : stroke,
  )
  const Icon = (props: IconProps) => <HugeiconsIcon icon={figure} strokeWidth={2} {...props} />
  Icon.displayName = name
  return Icon
}
