import { useRender } from '@base-ui/react/use-render'
import type { JSX, ReactElement, Ref } from 'react'

export type RenderElement<State = Record<string, unknown>> = useRender.RenderProp<State>

/**
 * Renders the caller's `render` element, or an element of the default tag, with the same properties.
 * A render function also receives the state, which becomes `data-` attributes too. Follows the rules of hooks.
 */
export function renderWithDefaultTag<State extends Record<string, unknown>>({
  defaultTag = 'div',
  render,
  props,
  state,
}: {
  defaultTag?: keyof JSX.IntrinsicElements
  render?: RenderElement<State> | undefined
  props: object & { ref?: Ref<Element> | undefined }
  state?: State
}): ReactElement {
  const { ref, ...rest } = props
  // oxlint-disable-next-line react/rules-of-hooks -- called once by every render of a component
  return useRender<State, Element>({ defaultTagName: defaultTag, render, ref, props: rest, state })
}
