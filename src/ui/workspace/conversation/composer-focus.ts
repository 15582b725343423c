/** The accessible name of the composer's group. */
export const composerLabel = 'Message composer'

const field = `fieldset[aria-label="${composerLabel}"] :is(textarea:enabled, [contenteditable="true"])`

const sections = 'section[data-conversation]'

/** The field in which a message to the agent is written; null while another conversation shows, or none can be sent. */
export function findComposerField(agentId?: string): HTMLElement | null {
  const section = document.querySelector<HTMLElement>(sections)
  if (!section || (agentId !== undefined && section.dataset.agent !== agentId)) return null
  return section.querySelector<HTMLElement>(field)
}

/** Waits for what the caller has just changed to be on the page. */
export function focusComposer(): void {
  requestAnimationFrame(() => (findComposerField() ?? document.querySelector<HTMLElement>(sections))?.focus())
}
