import { type Clock, systemClock } from '#shared/clock.ts'
import type { LocalEventContent } from '#shared/local-agents/records.ts'
import type { TurnReport } from './agent-runtime.ts'

const joinMs = 50

export interface WrittenReport extends TurnReport {
  /** Writes what still waits to be joined. */
  flush(): void
}

/** Joins the pieces of a reply for a moment, since each event costs a row and a drawing. */
export function createTurnReport(
  turnId: string,
  write: (event: LocalEventContent) => void,
  clock: Pick<Clock, 'after'> = systemClock,
): WrittenReport {
  let pending = ''
  let isNew = false
  let cancel: (() => void) | null = null

  function flush(): void {
    cancel?.()
    cancel = null
    if (!pending && !isNew) return
    const event: LocalEventContent = { kind: 'text', text: pending, ...(isNew && { replace: true }) }
    pending = ''
    isNew = false
    write(event)
  }

  return {
    flush,
    text(piece, { replace = false } = {}) {
      if (replace) {
        pending = ''
        isNew = true
      }
      pending += piece
      cancel ??= clock.after(joinMs, flush)
    },
    tool({ id, name, status, nativeTurnId = turnId }) {
      flush()
      const phase = status === 'running' ? 'started' : 'completed'
      write({ kind: 'tool', name, phase, nativeTool: { turnId: nativeTurnId, itemId: id, status } })
    },
    waitsFor(reason) {
      flush()
      write({ kind: 'status', status: 'running', ...(reason && { waitingFor: reason }) })
    },
  }
}
