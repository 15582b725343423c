import { appendFile, mkdir, rename, stat } from 'node:fs/promises'
import { join } from 'node:path'
import type { UpdateState } from '#bridge/records.ts'
import { createSerialQueue } from '#shared/serial-queue.ts'

export interface UpdateLogEntry {
  readonly state: UpdateState
  readonly previousState: UpdateState
  readonly phaseMs: number
  readonly elapsedMs: number
  readonly currentVersion: string
  readonly availableVersion?: string | undefined
  readonly receivedBytes?: number | undefined
  readonly totalBytes?: number | undefined
}

export type RecordUpdate = (entry: UpdateLogEntry) => Promise<void>

const maxLogBytes = 1024 * 1024

/** A line for each step of an update, for whoever must find out later why one failed. */
export function createUpdateLog(folder: string): RecordUpdate {
  const file = join(folder, 'updates.jsonl')
  const writes = createSerialQueue()

  async function append(entry: UpdateLogEntry): Promise<void> {
    await mkdir(folder, { recursive: true })
    const size = await stat(file).then(
      (stats) => stats.size,
      () => 0,
    )
    if (size >= maxLogBytes) await rename(file, `${file}.previous`)
    await appendFile(file, `${JSON.stringify({ at: new Date().toISOString(), ...entry })}\n`)
  }

  // An update must not fail because its log does.
  return (entry) => writes.run(() => append(entry)).catch(() => undefined)
}
