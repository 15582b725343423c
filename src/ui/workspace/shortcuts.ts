import type { AppShortcut } from '#bridge/records.ts'
import { shortcutLetter } from '#shared/page-stream/keys.ts'
import { composerLabel } from '#ui/conversation/composer/composer-focus.ts'

type KeyPress = Pick<KeyboardEvent, 'keyCode' | 'metaKey' | 'ctrlKey' | 'altKey' | 'shiftKey' | 'repeat' | 'target'>

/** Whether the press goes to an editor that has keys of its own, such as that of a document. */
export function isRichTextTarget(target: EventTarget | null): boolean {
  return (
    target instanceof HTMLElement &&
    target.isContentEditable &&
    target.closest(`fieldset[aria-label="${composerLabel}"]`) === null
  )
}

/** A shell uses them all itself: one cuts to the end of the line, another goes a letter back. */
const isForShell = ({ ctrlKey, target }: KeyPress): boolean =>
  ctrlKey && target instanceof Element && target.closest('.xterm') !== null

export function shortcutFor(press: KeyPress, platform: string | undefined): AppShortcut | null {
  const { metaKey, ctrlKey, altKey, shiftKey, repeat } = press
  const hasPrimaryModifier = platform === 'darwin' ? metaKey && !ctrlKey : ctrlKey && !metaKey
  // A key that is held down would open and close things many times a second.
  if (!hasPrimaryModifier || altKey || shiftKey || repeat || isForShell(press)) return null
  const letter = shortcutLetter(press)
  if (letter === 'K') return 'command-menu'
  return letter === 'B' && !isRichTextTarget(press.target) ? 'toggle-sidebar' : null
}

/** What is printed on the keys, one text a key. */
export function shortcutKeys(key: string, platform: string | undefined): readonly string[] {
  return [platform === 'darwin' ? '⌘' : 'Ctrl', key.toUpperCase()]
}

export function shortcutLabel(key: string, platform: string | undefined): string {
  return shortcutKeys(key, platform).join(platform === 'darwin' ? '' : '+')
}
