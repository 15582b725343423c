export interface FrameOrder {
  /** False for a frame that is older than one accepted before. A frame without a time always passes. */
  accept(time: number | undefined): boolean
  reset(): void
}

/** Frames may overtake each other on their way. */
export function createFrameOrder(): FrameOrder {
  let newest = -Infinity
  return {
    accept(time) {
      if (time === undefined || !Number.isFinite(time)) return true
      if (time < newest) return false
      newest = time
      return true
    },
    reset() {
      newest = -Infinity
    },
  }
}
