import type { FormEvent } from 'react'

const fields = 'input, textarea, select, [contenteditable="true"]'

/** What the person has typed into forms since they were last sent. */
const typed = new WeakSet<Element>()

/** For the pane around forms. */
export const typedTextProps = {
  onInput({ target }: FormEvent<HTMLElement>) {
    if (target instanceof HTMLElement && target.closest('form')) typed.add(target)
  },
  onSubmit({ target }: FormEvent<HTMLElement>) {
    for (const field of (target as HTMLElement).querySelectorAll(fields)) typed.delete(field)
  },
}

const isFilled = (field: Element) =>
  field instanceof HTMLInputElement || field instanceof HTMLTextAreaElement
    ? field.value.trim() !== ''
    : field.textContent !== ''

/** Whether Escape must leave the pane open: a field has the key to itself, and typed text may be kept nowhere else. */
export const keepsPaneOpen = (pane: Element, target: EventTarget): boolean =>
  (target instanceof Element && target.matches(fields)) ||
  [...pane.querySelectorAll(fields)].some((field) => typed.has(field) && isFilled(field))
