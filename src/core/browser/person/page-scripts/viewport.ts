/// <reference lib="dom" />
import type { PageTools } from './page-tools.ts'

export interface ViewportInfo {
  readonly width: number
  readonly height: number
  readonly hidden: boolean
}

/** Asked of the prototypes, since the page can name a field of its document like a member. */
export function readViewport(): ViewportInfo {
  const hidden = Reflect.get(Document.prototype, 'visibilityState', document) === 'hidden'
  return { width: innerWidth, height: innerHeight, hidden }
}

/** A new tab is blank, and complete, until its first page answers. */
export function isLoaded(): boolean {
  return location.href !== 'about:blank' && Reflect.get(Document.prototype, 'readyState', document) === 'complete'
}

/** Does what the wheel would at the centre of the page. */
export function scrollByScript({ member }: PageTools, distance: number): void {
  let place = member(document, 'elementFromPoint').call(document, innerWidth / 2, innerHeight / 2) as Node | null
  for (; place; place = place instanceof ShadowRoot ? place.host : member(place, 'parentNode')) {
    if (!(place instanceof Element) || !/auto|scroll/.test(getComputedStyle(place).overflowY)) continue
    const before = place.scrollTop
    place.scrollBy({ top: distance, behavior: 'instant' })
    if (place.scrollTop !== before) return
  }
  scrollBy({ top: distance, behavior: 'instant' })
}
