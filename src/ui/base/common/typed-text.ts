import type { FormEvent } from 'react'

const fields = 'input, textarea, select, [contenteditable="true"]'

/** The fields of forms that the person has typed into, and whether they were sent since. */
const typed = new WeakMap<Element, boolean>()

/** For the pane around forms. */
export const typedTextProps = {
  onInput({ target }: FormEvent<HTMLElement>) {
    const field = target as Element
    if (field.closest('form')) typed.set(field, false)
  },
  onSubmit({ target }: FormEvent<HTMLElement>) {
    for (const field of (target as HTMLElement).querySelectorAll(fields)) if (typed.has(field)) typed.set(field, true)
  },
}

const isFilled = (field: Element) => ((field as HTMLInputElement).value ?? field.textContent).trim() !== ''

/** Whether Escape must leave the pane open: a field has the key to itself, and typed text may be kept nowhere else. */
export function keepsPaneOpen(pane: Element, target: EventTarget): boolean {
  if (target instanceof Element && target.matches(fields)) return true
  const isRefused = pane.querySelector('[role="alert"], [aria-invalid="true"]') !== null
  return [...pane.querySelectorAll(fields)].some(
    (field) => (isRefused ? typed.has(field) : typed.get(field) === false) && isFilled(field),
  )
}
