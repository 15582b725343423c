import type RFB from '@novnc/novnc'

export type KeyboardClient = Pick<RFB, 'viewOnly' | 'sendKey' | 'clipboardPasteFrom' | 'blur'>

export type ComputerPlatform = 'linux' | 'macos'

/** `unavailable`: nobody controls the computer. `unsupported`: it cannot take some of the characters. */
export type PasteResult = 'pasted' | 'unavailable' | 'unsupported'

export interface DesktopKeyboard {
  /** Lets go of everything that is held on the computer, and of the focus. */
  releaseFocus(): void
  pasteText(text: string, withShift?: boolean): PasteResult
  dispose(): void
}

interface Key {
  readonly keysym: number
  readonly code: string | null
}

const shift: Key = { keysym: 0xffe1, code: 'ShiftLeft' }
const letterV: Key = { keysym: 0x76, code: 'KeyV' }
const pasteKeys: Record<ComputerPlatform, Key> = {
  linux: { keysym: 0xffe3, code: 'ControlLeft' },
  macos: { keysym: 0xffeb, code: 'MetaLeft' },
}

const modifierCode = /^(?:Alt|Control|Meta|Shift)(?:Left|Right)$/
// Older servers take text in this set only.
const hasOnlyLatin = (text: string) => !/[\u0100-\uffff]/.test(text)

/** Stands between the keyboard and the VNC client, which forgets to let go of keys when the focus moves away. */
export function createDesktopKeyboard(
  client: KeyboardClient,
  releasePointer: () => void,
  platform: ComputerPlatform = 'linux',
): DesktopKeyboard {
  const held = new Map<string | number, Key>()
  const send = client.sendKey

  client.sendKey = (keysym, code, down) => {
    const id = code ?? keysym
    if (down === false) held.delete(id)
    else if (down && !client.viewOnly) held.set(id, { keysym, code })
    send.call(client, keysym, code, down)
  }

  const press = ({ keysym, code }: Key) => client.sendKey(keysym, code, true)
  const release = ({ keysym, code }: Key) => client.sendKey(keysym, code, false)

  function releaseAll(): void {
    releasePointer()
    for (const key of [...held.values()]) release(key)
  }

  function releaseHeld(): void {
    releaseAll()
    // The client lets go of the keys that it follows by itself when it may only watch.
    const { viewOnly } = client
    client.viewOnly = true
    client.viewOnly = viewOnly
  }

  return {
    releaseFocus() {
      releaseHeld()
      client.blur()
    },

    pasteText(text, withShift = false) {
      if (client.viewOnly || text === '') return 'unavailable'
      if (!hasOnlyLatin(text)) return 'unsupported'
      const modifiers = [...held.values()].filter(({ code }) => code !== null && modifierCode.test(code))
      releaseAll()
      try {
        client.clipboardPasteFrom(text)
        press(pasteKeys[platform])
        if (withShift) press(shift)
        press(letterV)
        release(letterV)
        releaseAll()
        modifiers.forEach(press)
      } catch {
        releaseHeld()
      }
      return 'pasted'
    },

    dispose() {
      releaseAll()
      client.viewOnly = true
      client.blur()
      client.sendKey = send
    },
  }
}
