import { isFocusFree } from '#ui/base/kit/core/focus-place.ts'

/** Whether something in the pane of `place` may take the focus by itself. Who writes to the agent meanwhile writes on. */
export const mayTakeFocus = (place: Element): boolean =>
  isFocusFree(document) || (place.closest('aside')?.contains(document.activeElement) ?? false)
