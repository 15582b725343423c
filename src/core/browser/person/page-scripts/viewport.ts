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

export function isLoaded(): boolean {
  return Reflect.get(Document.prototype, 'readyState', document) === 'complete'
}
