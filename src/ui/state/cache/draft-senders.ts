/** Who sends the message that waits in a draft. Whoever shows its conversation does so, and nobody else meanwhile. */
export interface DraftSenders {
  /** Gives what ends it. */
  take(draftId: string): () => void
  isTaken(draftId: string): boolean
  /** Tells when a draft is free again. */
  onFree(listener: () => void): () => void
}

export function createDraftSenders(): DraftSenders {
  const taken: string[] = []
  const listeners = new Set<() => void>()
  return {
    take(draftId) {
      let isOver = false
      taken.push(draftId)
      return () => {
        if (isOver) return
        isOver = true
        taken.splice(taken.indexOf(draftId), 1)
        for (const listener of [...listeners]) listener()
      }
    },
    isTaken: (draftId) => taken.includes(draftId),
    onFree(listener) {
      listeners.add(listener)
      return () => void listeners.delete(listener)
    },
  }
}
