import { errorText } from '#shared/api-error.ts'
import type { JsonObject } from '#shared/checks.ts'
import { flag, number, orEmpty, recordOf, text } from '#shared/readers.ts'
import { createSnapshotStore, type ReadableStore } from '#shared/snapshot-store.ts'
import { pollWhileVisible } from '#ui/base/common/poll-while-visible.ts'

export interface DebugEvent {
  /** `gateway_started`; anything else is the end of a run. */
  readonly type: string
  readonly occurred_at: string
  readonly boot_id?: string
  readonly run_id?: string
  readonly status?: string
  readonly stop_reason?: string
  readonly error?: string
}

/** How an agent's session and its runtime are doing. */
export interface DebugReport {
  readonly generated_at: string
  readonly events: readonly DebugEvent[]
  readonly session?: { readonly diagnostics?: DebugDiagnostics; readonly model?: string; readonly error?: string }
  readonly runtime?: {
    readonly image?: string
    readonly pinned_image?: string
    readonly observed_state?: string
    readonly native_ready?: boolean
  }
  readonly release?: { readonly source_sha?: string }
  readonly controller?: { readonly image?: string }
}

export interface DebugDiagnostics {
  readonly contextUsedTokens?: number
  readonly contextWindowTokens?: number
  readonly modelProvider?: string
  readonly model?: string
  readonly status?: string
  readonly lastRunError?: string
}

const debugReport = recordOf<DebugReport>(
  {
    generated_at: text,
    events: orEmpty(
      recordOf<DebugEvent>(
        { type: text, occurred_at: text },
        { boot_id: text, run_id: text, status: text, stop_reason: text, error: text },
      ),
    ),
  },
  {
    session: recordOf<NonNullable<DebugReport['session']>>(
      {},
      {
        diagnostics: recordOf<DebugDiagnostics>(
          {},
          {
            contextUsedTokens: number,
            contextWindowTokens: number,
            modelProvider: text,
            model: text,
            status: text,
            lastRunError: text,
          },
        ),
        model: text,
        error: text,
      },
    ),
    runtime: recordOf<NonNullable<DebugReport['runtime']>>(
      {},
      { image: text, pinned_image: text, observed_state: text, native_ready: flag },
    ),
    release: recordOf<NonNullable<DebugReport['release']>>({}, { source_sha: text }),
    controller: recordOf<NonNullable<DebugReport['controller']>>({}, { image: text }),
  },
)

export interface DebugSnapshot {
  readonly report: DebugReport | null
  readonly error: string | null
}

/** Reads the report again and again, as long as somebody follows it. */
export function createDebugReportStore(
  read: (signal: AbortSignal) => Promise<JsonObject>,
  { intervalMs = 15_000 } = {},
): ReadableStore<DebugSnapshot> {
  const store = createSnapshotStore<DebugSnapshot>({ report: null, error: null })
  let followers = 0
  let stop: (() => void) | null = null

  async function load(signal: AbortSignal): Promise<void> {
    try {
      const report = debugReport(await read(signal))
      if (!report) throw new Error('Debug details could not be read')
      if (!signal.aborted) store.set({ report, error: null })
    } catch (error) {
      const { report } = store.getSnapshot()
      if (!signal.aborted) store.set({ report, error: errorText(error, 'Debug details are unavailable') })
    }
  }

  return {
    getSnapshot: store.getSnapshot,
    subscribe(listener) {
      const unsubscribe = store.subscribe(listener)
      followers++
      stop ??= pollWhileVisible(load, intervalMs)
      return () => {
        unsubscribe()
        if (--followers > 0) return
        stop?.()
        stop = null
      }
    },
  }
}
