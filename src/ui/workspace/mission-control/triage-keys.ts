import type { KeyboardEvent } from 'react'
import { shortcutLetter } from '#shared/page-stream/keys.ts'
import { summaryRegion } from './card/summary-region.ts'

/** What the keys can do right now. */
export interface TriageCommands {
  readonly close: () => void
  readonly toggleMap: () => void
  readonly next?: () => void
  readonly previous?: () => void
  readonly open?: () => void
  readonly markSeen?: () => void
}

const textFields = 'input:not([type="radio"]), textarea, [contenteditable="true"]'
const controls = 'button, a, [role="button"]'

const ignore = () => undefined

/** Null: the key is somebody else's. */
export function triageCommandFor(event: KeyboardEvent, commands: TriageCommands): (() => void) | null {
  const { target, repeat, key } = event
  const hasModifier = event.metaKey || event.ctrlKey || event.altKey || event.getModifierState('AltGraph')
  if (event.defaultPrevented || hasModifier || !(target instanceof Element)) return null
  if (target.closest(`${summaryRegion}, ${textFields}`)) return null
  const isOnControl = target !== event.currentTarget && target.closest(controls) !== null
  // A key that is held down may leaf through the cards, but not answer one after the other.
  const once = (command: (() => void) | undefined) => (command && repeat ? ignore : command)
  const letter = shortcutLetter(event)
  if (letter === 'J') return commands.next ?? null
  if (letter === 'K') return commands.previous ?? null
  if (letter === 'E') return once(commands.markSeen) ?? null
  if (key === 'Escape') return once(commands.close) ?? null
  if (isOnControl) return null
  if (letter === 'M') return once(commands.toggleMap) ?? null
  if (key === 'ArrowDown' || key === 'ArrowRight') return commands.next ?? null
  if (key === 'ArrowUp' || key === 'ArrowLeft') return commands.previous ?? null
  return key === 'Enter' ? (once(commands.open) ?? null) : null
}
