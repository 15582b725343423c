import type { ComponentProps, CSSProperties, ElementType } from 'react'

/** The properties of an element or headless part, with plain classes and styles in place of functions of its state. */
export type PartProps<Part extends ElementType> = Omit<ComponentProps<Part>, 'className' | 'style'> & {
  className?: string
  style?: CSSProperties
}
