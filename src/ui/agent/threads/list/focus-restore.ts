import { threadRowId } from './thread-row.tsx'

const rows = 'button[data-thread-row]:enabled'
const isUsable = (element: HTMLElement | null): element is HTMLElement =>
  element !== null && element.isConnected && !element.closest('[inert]') && element.checkVisibility()

const rowsOf = (list: Element) => [...list.querySelectorAll<HTMLElement>(rows)].filter(isUsable)

/**
 * Rows go and move by themselves. When the one that has the focus does, the focus goes on to the row that took its
 * place, without any scrolling. Returns the operation that ends it.
 */
export function keepRowFocus(list: HTMLElement): () => void {
  let frame = 0

  function onFocusOut(event: FocusEvent): void {
    if (event.relatedTarget) return
    const lost = event.target as HTMLElement
    const item = lost.closest('li')
    const isAction = lost.matches('[data-thread-action]')
    // Asked now: a moment later, nobody knows any more where the row was.
    const order = rowsOf(list).map(({ id }) => id)
    const id = item?.querySelector('[data-thread-row]')?.id
    cancelAnimationFrame(frame)
    frame = requestAnimationFrame(() => {
      const { activeElement } = document
      if (lost.isConnected || !list.isConnected || (activeElement && activeElement !== document.body)) return
      const place = id === undefined ? -1 : order.indexOf(id)
      const same = id === undefined ? null : document.getElementById(id)
      const action = isAction ? same?.closest('li')?.querySelector<HTMLElement>('[data-thread-action]:enabled') : null
      const others = place < 0 ? [] : [...order.slice(place + 1), ...order.slice(0, place).toReversed()]
      const candidates = [action, same, ...others.map((each) => document.getElementById(each)), ...rowsOf(list)]
      const next = candidates.find((each) => isUsable(each ?? null)) ?? list
      next.focus({ preventScroll: true })
    })
  }

  list.addEventListener('focusout', onFocusOut)
  return () => {
    cancelAnimationFrame(frame)
    list.removeEventListener('focusout', onFocusOut)
  }
}

/** For the way back from an open thread. */
export function focusThreadRow(id: string, otherwise: () => HTMLElement | null): void {
  requestAnimationFrame(() => {
    const row = document.getElementById(threadRowId(id))
    const next = isUsable(row) ? row : otherwise()
    next?.focus({ preventScroll: true })
  })
}
