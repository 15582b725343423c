let borrower: Element | null = null

/** Whether nothing has the focus, or only what was left with it when something else had gone. */
export const isFocusFree = ({ activeElement, body }: Document): boolean =>
  activeElement === null || activeElement === body || activeElement === borrower

/** Also takes what usually has no focus, for this once, and without a sign that something could be pressed. */
export function focusPlace(place: HTMLElement): void {
  if (place.tabIndex < 0 && !place.hasAttribute('tabindex')) {
    borrower = place
    place.tabIndex = -1
    place.style.outline = 'none'
    const onBlur = () => {
      // Only the window was left: the place has the focus again when the person comes back.
      if (document.activeElement === place) return
      place.removeEventListener('blur', onBlur)
      place.removeAttribute('tabindex')
      place.style.outline = ''
    }
    place.addEventListener('blur', onBlur)
  }
  place.focus({ preventScroll: true })
}
