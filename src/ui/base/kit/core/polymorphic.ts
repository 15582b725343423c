import type { ComponentPropsWithRef, ElementType } from 'react'

/** The properties of a component that renders the element named by `as`: its own ones, then the element's. */
export type PolymorphicProps<Tag extends ElementType, Own> = Own & { as?: Tag } & Omit<
    ComponentPropsWithRef<Tag>,
    keyof Own | 'as'
  >
