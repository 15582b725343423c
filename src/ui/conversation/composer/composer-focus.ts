import type { KeyboardEvent } from 'react'
import { focusWhenReady, shownElement } from '#ui/base/common/focus-when-ready.ts'

/** The accessible name of the composer's group. */
export const composerLabel = 'Message composer'

const field = `fieldset[aria-label="${composerLabel}"] :is(textarea:enabled, [contenteditable="true"])`

/** At a start the page stands behind its last view for a while, where nothing can get the focus. */
const sections = 'section[data-conversation]:not([inert] *)'

/** Where the person writes to the agent. Null while nothing can be written. */
export const composerField = () => shownElement(`${sections} ${field}`)

/**
 * Hands the focus over to the composer, as soon as it is there: a conversation that was just opened may take a while.
 * Whoever goes elsewhere meanwhile stays there. With `agentId`, only a conversation with that agent will do.
 */
export function focusComposer(agentId?: string): void {
  focusWhenReady(document.activeElement ?? document.body, () => {
    const section = shownElement(sections)
    if (!section || (agentId !== undefined && section.dataset.agent !== agentId)) return null
    // Where nothing can be written, the keyboard starts at the conversation, and not at the top of the window.
    const isNowhere = document.activeElement === document.body
    const box = section.querySelector<HTMLElement>(field)
    if (box && box !== document.activeElement) writeOnIn(box)
    return box ?? (isNowhere ? section : null)
  })
}

/** What is selected there, perhaps since it was copied, is not to be written over. */
function writeOnIn(box: HTMLElement): void {
  box.focus()
  if (box instanceof HTMLTextAreaElement) box.selectionStart = box.selectionEnd
  else getSelection()?.collapseToEnd()
}

/** What a click on the text of a conversation gives the focus to. None of it has a use for letters. */
const textOfConversation = 'section, pre, [data-slot="scroll-area-viewport"]'

/** For the keys of a conversation: whoever has clicked on its text and writes on does so in the composer. */
export function writeInComposer({ key, ctrlKey, metaKey, altKey, target, currentTarget }: KeyboardEvent): void {
  // The space bar scrolls.
  const isLetter = key.length === 1 && key !== ' ' && !ctrlKey && !metaKey && !altKey
  // React also tells of what happens in a dialog that was opened from here.
  if (!isLetter || !(target instanceof Element) || !currentTarget.contains(target)) return
  const box = target.matches(textOfConversation) && currentTarget.querySelector<HTMLElement>(field)
  if (box) writeOnIn(box)
}
