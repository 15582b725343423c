import { isBlank } from '#shared/checks.ts'
import { lastViewElement } from '#shared/last-view.ts'
import { listOf, parseJson, text } from '#shared/readers.ts'
import { type EarlyKeys, noKeys, takeKey, withKey } from '../command-menu/typed-keys.ts'
import { shortcutFor } from '../shortcuts.ts'

/** What the person did with the last view before the page was there. */
export interface EarlyInput {
  /** What they sent, in the conversation that `data-conversation` names. */
  readonly sent: string | null
  /** What is in the box now. */
  readonly text: string
  /** Null: the message box did not have the focus. */
  readonly selection: readonly [start: number, end: number] | null
  readonly conversation: string
  readonly pressed: PressedPlace | null
  /** What was typed for the command menu. Null: nobody asked for it. */
  readonly menuKeys: EarlyKeys | null
}

/** What was pressed may be elsewhere in the page by now. */
export interface PressedPlace {
  readonly clientX: number
  readonly clientY: number
  readonly control: string
}

type Place = Pick<PressedPlace, 'clientX' | 'clientY'>

export const controlAt = ({ clientX, clientY }: Place): HTMLElement | null =>
  document.elementFromPoint(clientX, clientY)?.closest<HTMLElement>('button, a, [role=button]') ?? null

/** News follow the comma, such as how many wait. */
export const nameOf = (control: HTMLElement): string =>
  (control.getAttribute('aria-label') ?? control.innerText).split(/[,\n]/)[0]!.trim()

/** The last view as markup, which the core put into the document. It takes letters, and remembers what was pressed. */
export interface StandIn {
  /** The code that the same view needs. */
  readonly lateCode: readonly string[]
  /** Where its messages stand, as `messagePlaces` says it. */
  readonly places: string
  /** What was in its message box at first. */
  readonly draft: string
  /** The person wants more of it than a text field. */
  isPressed(): boolean
  /** Null when it has left before. */
  read(): EarlyInput | null
  /** Takes it off the screen, and the page to the front. */
  leave(): void
}

/** Until then, keys, clicks and screen readers find only the last view. */
function showPage(): void {
  const root = document.getElementById('root')!
  root.inert = false
  root.ariaHidden = null
}

/** The browser begins before the draft when it gives the box the focus. */
function goToEnd(field: HTMLTextAreaElement): void {
  const { value, defaultValue: draft, selectionStart: caret } = field
  if (draft === '' || value.slice(caret) !== draft) return
  // Somebody may have written before this script came.
  if (caret > 0) field.value = draft + value.slice(0, caret)
  field.setSelectionRange(value.length, value.length)
}

export function findStandIn(): StandIn | null {
  const view = document.getElementById(lastViewElement)
  // The window may have another size or other colours now.
  if (!view?.checkVisibility()) {
    view?.remove()
    showPage()
    return null
  }
  const field = view.querySelector('textarea')
  let sent: string | null = null
  /** What stood in the box at an Enter that sent nothing. */
  let unsent = ''
  let pressed: PressedPlace | null = null
  let isPressed = false
  let isScrolled = false
  let menuKeys: EarlyKeys | null = null
  const life = new AbortController()
  if (field) goToEnd(field)
  // It hides by itself only where no script ever comes. With it the box would lose the focus, and what is typed on.
  view.style.animation = 'none'

  const listenToKeys = (event: KeyboardEvent) => {
    if (shortcutFor(event, globalThis.quillmar?.appInfo.platform) === 'command-menu') {
      menuKeys = menuKeys ? null : noKeys
      return
    }
    const key = menuKeys && takeKey(event)
    if (menuKeys && key !== null) menuKeys = key === 'Escape' ? null : withKey(menuKeys, key)
  }
  addEventListener('keydown', listenToKeys, { capture: true, signal: life.signal })
  view.addEventListener('pointerdown', (event) => {
    menuKeys = null
    isPressed = event.target !== field && event.button === 0
    pressed = isPressed ? findPressed(event) : null
  })
  view.addEventListener('wheel', () => (isScrolled = true), { passive: true })
  field?.addEventListener('keydown', (event) => {
    if (event.key !== 'Enter' || event.shiftKey || event.isComposing) return
    event.preventDefault()
    if (event.repeat || isBlank(field.value)) return
    if (sent !== null) {
      breakLine(field)
      unsent = field.value
      return
    }
    sent = field.value
    field.value = ''
  })

  /** Whoever wrote on after such an Enter meant another message. */
  function breakLine(box: HTMLTextAreaElement): void {
    const more = box.value.slice(unsent.length)
    if (unsent && box.value.startsWith(unsent) && /^[^\n]/.test(more)) box.value = `${unsent}\n${more}`
  }

  /** At once: when the page comes late, the last view has gone by then. */
  function findPressed({ clientX, clientY }: Place): PressedPlace | null {
    // What is inert is not found.
    const inertParts = [...view!.querySelectorAll<HTMLElement>('[inert]')]
    for (const part of inertParts) part.inert = false
    const control = controlAt({ clientX, clientY })
    for (const part of inertParts) part.inert = true
    return control && { clientX, clientY, control: nameOf(control) }
  }

  return {
    lateCode: listOf(text)(parseJson(view.dataset.lateCode ?? '')) ?? [],
    places: view.dataset.places ?? '',
    draft: field?.defaultValue ?? '',
    isPressed: () => isPressed || isScrolled || menuKeys !== null,
    read() {
      if (!view.isConnected) return null
      const isFocused = field !== null && document.activeElement === field
      if (field) breakLine(field)
      return {
        sent,
        text: field?.value ?? '',
        selection: isFocused ? [field.selectionStart, field.selectionEnd] : null,
        conversation: field?.dataset.conversation ?? '',
        pressed,
        menuKeys,
      }
    },
    leave() {
      life.abort()
      view.remove()
      showPage()
    },
  }
}
