export interface OutputQueueOptions {
  /** Calls back when the bytes have been shown. */
  readonly write: (bytes: Uint8Array, onShown: () => void) => void
  /** Told once for each piece, with its length. */
  readonly onShown: (length: number) => void
}

/** Largest piece that is written at once: a key must not wait for long. */
const maxBytes = 64 * 1024

/** Joins small pieces that arrive while others are being shown. The terminal is much faster with large ones. */
export function createOutputQueue({ write, onShown }: OutputQueueOptions): (piece: Uint8Array) => void {
  let waiting: Uint8Array[] = []
  let isWriting = false

  function writeNext(): void {
    let length = 0
    let count = 0
    while (count < waiting.length && (count === 0 || length + waiting[count]!.length <= maxBytes)) {
      length += waiting[count++]!.length
    }
    isWriting = count > 0
    if (!isWriting) return
    const pieces = waiting.slice(0, count)
    waiting = waiting.slice(count)
    const joined = new Uint8Array(length)
    let place = 0
    for (const piece of pieces) {
      joined.set(piece, place)
      place += piece.length
    }
    write(joined, () => {
      for (const piece of pieces) onShown(piece.length)
      writeNext()
    })
  }

  return (piece) => {
    waiting.push(piece)
    if (!isWriting) writeNext()
  }
}
