/// <reference lib="dom" />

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
