import type { ConversationMessage } from '#shared/records/message.ts'

/**
 * Under which id each message is shown. A row keeps its id when the service's own message takes the place of one that
 * only this client had.
 */
export interface RowIds {
  /** The id that a message was given, if it does not go by its own. */
  given(messageId: string): string | undefined
  rowOf(messageId: string): string
  /** Gives a message a row, unless it has one or another loaded message holds it. */
  give(messageId: string, rowId: string): void
  isTaken(rowId: string): boolean
  /** Whether a loaded message is shown under the id. */
  isShown(rowId: string): boolean
  /** The row of the person's message that started a run. */
  ofRun(runId: string | undefined): string | undefined
  /** A row belongs to one run: a message of another that held it goes by its own id again. */
  setOfRun(runId: string, rowId: string): void
  runOf(message: ConversationMessage): string | undefined
  recordRun(messageId: string, runId: string): void
  /** Whether a message was ever recorded for the run. */
  isKnownRun(runId: string): boolean
  /** Grows with every message that is recorded for a run. */
  runVersion(): number
  markRevealed(id: string): void
  isRevealed(id: string): boolean
  /** The messages whose rows have changed since the last call. */
  takeChanged(): ReadonlySet<string>
}

export function createRowIds(isLoaded: (messageId: string) => boolean): RowIds {
  const rows = new Map<string, string>()
  const holders = new Map<string, string>()
  const rowsOfRuns = new Map<string, string>()
  const runs = new Map<string, string>()
  const knownRuns = new Set<string>()
  const revealed = new Set<string>()
  let runVersion = 0
  let changed = new Set<string>()

  const rowOf = (messageId: string): string => rows.get(messageId) ?? messageId

  const release = (rowId: string): void => {
    const holder = holders.get(rowId)
    if (holder === undefined) return
    holders.delete(rowId)
    rows.delete(holder)
    changed.add(holder)
    for (const [runId, row] of rowsOfRuns) if (row === rowId) rowsOfRuns.delete(runId)
  }

  return {
    given: (messageId) => rows.get(messageId),
    rowOf,
    give(messageId, rowId) {
      if (rows.has(messageId)) return
      const holder = holders.get(rowId)
      if (holder !== undefined) {
        if (isLoaded(holder)) return
        rows.delete(holder)
      }
      rows.set(messageId, rowId)
      holders.set(rowId, messageId)
      changed.add(messageId)
    },
    isTaken: (rowId) => holders.has(rowId),
    isShown(rowId) {
      const messageId = holders.get(rowId) ?? rowId
      return isLoaded(messageId) && rowOf(messageId) === rowId
    },
    ofRun: (runId) => (runId === undefined ? undefined : rowsOfRuns.get(runId)),
    setOfRun(runId, rowId) {
      const isElsewhere = rowsOfRuns.entries().some(([other, row]) => row === rowId && other !== runId)
      if (isElsewhere) release(rowId)
      rowsOfRuns.set(runId, rowId)
    },
    runOf: (message) => message.run_id ?? runs.get(message.id),
    recordRun(messageId, runId) {
      if (runs.get(messageId) === runId) return
      runs.set(messageId, runId)
      knownRuns.add(runId)
      runVersion++
    },
    isKnownRun: (runId) => knownRuns.has(runId),
    runVersion: () => runVersion,
    markRevealed(id) {
      if (revealed.has(id)) return
      revealed.add(id)
      changed.add(id)
    },
    isRevealed: (id) => revealed.has(id),
    takeChanged() {
      const taken = changed
      if (taken.size > 0) changed = new Set()
      return taken
    },
  }
}
