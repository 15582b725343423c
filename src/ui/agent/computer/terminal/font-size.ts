const storageKey = 'quillmar.agent-terminal.font-size'
const limits = { min: 9, max: 28 }
export const standardFontSize = 13

export function readFontSize(): number {
  try {
    const size = Number(localStorage.getItem(storageKey) || NaN)
    return size >= limits.min && size <= limits.max ? size : standardFontSize
  } catch {
    return standardFontSize
  }
}

/** The size after one of the keys that every browser has for it; null for any other key. */
export function nextFontSize(size: number, key: string): number | null {
  const wanted = { '=': size + 1, '+': size + 1, '-': size - 1, '0': standardFontSize }[key]
  return wanted === undefined ? null : Math.min(limits.max, Math.max(limits.min, wanted))
}

export function saveFontSize(size: number): void {
  try {
    localStorage.setItem(storageKey, String(size))
  } catch {
    // It lasts until the window closes.
  }
}
