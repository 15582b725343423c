/// <reference lib="dom" />
import type { ControlFacts, PageTools } from './page-tools.ts'

export interface FocusedControl extends ControlFacts {
  /** A frame or a closed component: what has the focus in there cannot be seen from here. */
  readonly unknown: boolean
  /** False when another control had it the last time. */
  readonly same: boolean
}

/** What a key would go to. */
export function focusedControl(tools: PageTools): FocusedControl {
  const { world, member } = tools
  let focused = member(document, 'activeElement') as HTMLElement | null
  for (;;) {
    const inner = focused && (member(focused, 'shadowRoot')?.activeElement as HTMLElement | null | undefined)
    if (!inner) break
    focused = inner
  }
  const isNothing = !focused || focused === member(document, 'body') || focused === member(document, 'documentElement')
  const same = world.asked === (focused ?? undefined)
  if (focused) world.asked = focused
  else delete world.asked
  if (isNothing || !focused) {
    const nothing = { label: '', names: '', form: '', submits: false, editable: false, button: false, language: '' }
    return { ...nothing, unknown: false, same }
  }
  const isFrame = ['iframe', 'frame', 'object', 'embed', 'fencedframe'].includes(focused.localName)
  // Only for a closed component inside is an element named that could not have the focus itself.
  const isClosed = focused.tabIndex < 0 && !focused.hasAttribute('tabindex') && !tools.isEditable(focused)
  return { ...tools.factsOf(focused), unknown: isFrame || isClosed, same }
}
