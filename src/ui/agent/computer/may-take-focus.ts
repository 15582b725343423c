import { isLeftWithFocus } from '#ui/base/kit/core/focus-place.ts'

/** Whether something in the pane of `place` may take the focus by itself. Who writes to the agent meanwhile writes on. */
export function mayTakeFocus(place: Element): boolean {
  const { activeElement } = document
  const isFree = !activeElement || activeElement === document.body || isLeftWithFocus(activeElement)
  return isFree || (place.closest('aside')?.contains(activeElement) ?? false)
}
