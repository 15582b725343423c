export interface Modifiers {
  readonly altKey: boolean
  readonly ctrlKey: boolean
  readonly metaKey: boolean
  readonly shiftKey: boolean
}

export function cdpModifiers({ altKey, ctrlKey, metaKey, shiftKey }: Modifiers): number {
  return (altKey ? 1 : 0) + (ctrlKey ? 2 : 0) + (metaKey ? 4 : 0) + (shiftKey ? 8 : 0)
}

export interface KeyPress extends Modifiers {
  readonly key: string
  readonly code: string
  readonly keyCode: number
}

/** What a shortcut is called after, such as `V`: keyboards of other scripts have these letters for it too. */
export const shortcutLetter = ({ keyCode }: Pick<KeyPress, 'keyCode'>): string => String.fromCharCode(keyCode)

export interface KeyInput {
  readonly type: 'keyDown' | 'keyUp'
  readonly key: string
  readonly code: string
  readonly windowsVirtualKeyCode: number
  readonly modifiers: number
  readonly text?: string
}

export interface HeldKeys {
  down(press: KeyPress): KeyInput | null
  up(press: KeyPress): KeyInput | null
  /** Lets go of everything that is still held. */
  release(): readonly KeyInput[]
}

/** What a dead key or an input method sends before the text is known. Its key is never reported up. */
const composingKeyCode = 229

function textOf(press: KeyPress): string | undefined {
  if (press.ctrlKey || press.metaKey || press.altKey) return undefined
  if (press.key === 'Enter') return '\r'
  // Some letters take two units; the names of keys are longer.
  return Array.from(press.key).length === 1 ? press.key : undefined
}

/** Turns key presses into input for a page, and remembers what is held. */
export function createHeldKeys(): HeldKeys {
  const held = new Map<string, Pick<KeyInput, 'key' | 'code' | 'windowsVirtualKeyCode'>>()
  const recordOf = ({ key, code, keyCode }: KeyPress) => ({ key, code, windowsVirtualKeyCode: keyCode })
  return {
    down(press) {
      if (press.keyCode === composingKeyCode) return null
      const record = recordOf(press)
      held.set(press.code, record)
      const text = textOf(press)
      return { ...record, type: 'keyDown', modifiers: cdpModifiers(press), ...(text !== undefined && { text }) }
    },
    up(press) {
      // A key that went down elsewhere is not ours to let go.
      if (!held.delete(press.code)) return null
      return { ...recordOf(press), type: 'keyUp', modifiers: cdpModifiers(press) }
    },
    release() {
      const records = [...held.values()]
      held.clear()
      return records.map((record) => ({ ...record, type: 'keyUp', modifiers: 0 }))
    },
  }
}
