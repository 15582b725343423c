import { isBlank } from '#shared/checks.ts'
import { lastViewElement } from '#shared/last-view.ts'
import { listOf, parseJson, text } from '#shared/readers.ts'

/** What the person did with the last view before the page was there. */
export interface EarlyInput {
  /** What they sent, in the conversation that `data-conversation` names. */
  readonly sent: string | null
  /** What they wrote, without what was in the box before. */
  readonly typed: string
  /** Null: the message box did not have the focus. */
  readonly selection: readonly [start: number, end: number] | null
  readonly conversation: string
  readonly pressed: { readonly clientX: number; readonly clientY: number } | null
}

/** The last view as markup, which the core put into the document. It takes letters, and remembers what was pressed. */
export interface StandIn {
  /** The code that the same view needs. */
  readonly lateCode: readonly string[]
  /** Where its messages stand, as `messagePlaces` says it. */
  readonly places: string
  /** The person wants more of it than a text field. */
  isPressed(): boolean
  /** Takes it off the screen. Null when it has left before. */
  leave(): EarlyInput | null
}

/** Until then, keys, clicks and screen readers find only the last view. */
function showPage(): void {
  const root = document.getElementById('root')!
  root.inert = false
  root.ariaHidden = null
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
  const stored = field?.value ?? ''
  let sent: string | null = null
  let pressed: PointerEvent | null = null
  let isScrolled = false

  view.addEventListener('pointerdown', (event) => {
    pressed = event.target === field ? null : event
  })
  view.addEventListener('wheel', () => (isScrolled = true), { passive: true })
  field?.addEventListener('keydown', (event) => {
    if (event.key !== 'Enter' || event.shiftKey || event.isComposing) return
    event.preventDefault()
    if (sent !== null || event.repeat || isBlank(field.value)) return
    sent = field.value
    field.value = ''
  })

  return {
    lateCode: listOf(text)(parseJson(view.dataset.lateCode ?? '')) ?? [],
    places: view.dataset.places ?? '',
    isPressed: () => pressed !== null || isScrolled,
    leave() {
      if (!view.isConnected) return null
      const value = field?.value ?? ''
      const isFocused = field !== null && document.activeElement === field
      view.remove()
      showPage()
      return {
        sent,
        typed: sent === null && value.startsWith(stored) ? value.slice(stored.length) : value,
        selection: isFocused ? [field.selectionStart, field.selectionEnd] : null,
        conversation: field?.dataset.conversation ?? '',
        pressed,
      }
    },
  }
}
