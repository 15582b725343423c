interface BrowserKey {
  /** What the page is told that was pressed. */
  readonly key: string
  readonly code: string
  readonly keyCode: number
  readonly text?: string
}

const named = (name: string, keyCode: number, text?: string): [string, BrowserKey] => [
  name,
  { key: name === 'Space' ? ' ' : name, code: name, keyCode, ...(text !== undefined && { text }) },
]

/** The keys that agents may press. */
export const userBrowserKeys: ReadonlyMap<unknown, BrowserKey> = new Map([
  named('Enter', 13, '\r'),
  named('Tab', 9),
  named('Escape', 27),
  named('Backspace', 8),
  named('Delete', 46),
  named('Space', 32, ' '),
  named('ArrowUp', 38),
  named('ArrowDown', 40),
  named('ArrowLeft', 37),
  named('ArrowRight', 39),
  named('PageUp', 33),
  named('PageDown', 34),
  named('Home', 36),
  named('End', 35),
])
