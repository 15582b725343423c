import { join } from 'node:path'
import type { DatabaseSync } from 'node:sqlite'
import { digestOf, isDigest } from '../digest.ts'
import { openReplaceableDatabase } from '../private-database.ts'
import { isBoundedText, isDeviceId, isGeneration, isOrganizationId } from './binding.ts'
import type { DeviceProfile } from './profile.ts'

export interface OperationScope {
  readonly organizationId: string
  readonly deviceId: string
  readonly pairingGeneration: number
}

export interface OperationBinding extends OperationScope {
  readonly operationId: string
  readonly invocationId: string
  readonly requestHash: string
}

export const finalStates = ['completed', 'failed', 'cancelled'] as const
export type FinalState = (typeof finalStates)[number]
/** `unknown`: it ran when the journal was last closed, and nobody wrote down how it ended. */
export type OperationState = 'accepted' | 'running' | FinalState | 'unknown'

export interface OperationReceipt extends OperationBinding {
  readonly state: OperationState
  readonly acceptedAt: number
  readonly updatedAt: number
}

/** What the cloud had this computer do: each operation once, and none of them open for ever. */
export interface OperationJournal {
  /** `fresh` when this call recorded it; otherwise the receipt says how it stands. */
  accept(operation: OperationBinding): { readonly fresh: boolean; readonly receipt: OperationReceipt }
  start(operation: OperationBinding): OperationReceipt
  finish(operation: OperationBinding, state: FinalState): OperationReceipt
  counts(scope: OperationScope): Partial<Record<OperationState, number>>
  get(operation: OperationBinding): OperationReceipt | null
  close(): void
}

export const journalFile = ({ dataDirectory }: Pick<DeviceProfile, 'dataDirectory'>): string =>
  join(dataDirectory, 'operations.sqlite')

const keepMs = 7 * 24 * 60 * 60 * 1000
const mostRows = 10_000

const schema = `
  CREATE TABLE IF NOT EXISTS operations (
    operation_key TEXT PRIMARY KEY,
    organization_id TEXT NOT NULL,
    device_id TEXT NOT NULL,
    pairing_generation INTEGER NOT NULL,
    operation_id TEXT NOT NULL,
    invocation_id TEXT NOT NULL,
    request_hash TEXT NOT NULL,
    state TEXT NOT NULL,
    accepted_at INTEGER NOT NULL,
    updated_at INTEGER NOT NULL
  ) STRICT;
  CREATE INDEX IF NOT EXISTS operations_scope_state
    ON operations (organization_id, device_id, pairing_generation, state);
`

/** All of both indexes. Damage that only a later command met would refuse every one of them for ever. */
const needed = `
  SELECT operation_key FROM operations ORDER BY operation_key;
  SELECT state FROM operations ORDER BY organization_id, device_id, pairing_generation, state;
`

const receiptColumns = `
  organization_id AS organizationId, device_id AS deviceId, pairing_generation AS pairingGeneration,
  operation_id AS operationId, invocation_id AS invocationId, request_hash AS requestHash,
  state, accepted_at AS acceptedAt, updated_at AS updatedAt
`

function checkScope({ organizationId, deviceId, pairingGeneration }: OperationScope): void {
  if (!isOrganizationId(organizationId) || !isDeviceId(deviceId) || !isGeneration(pairingGeneration)) {
    throw new Error('Invalid operation scope')
  }
}

function checkBinding(operation: OperationBinding): void {
  checkScope(operation)
  const { operationId, invocationId, requestHash } = operation
  if (!isBoundedText(operationId, 200) || !isBoundedText(invocationId, 200) || !isDigest(requestHash)) {
    throw new Error('Invalid operation binding')
  }
}

const scopeValues = ({ organizationId, deviceId, pairingGeneration }: OperationScope) =>
  [organizationId, deviceId, pairingGeneration] as const

const keyOf = (operation: OperationBinding) =>
  digestOf(JSON.stringify([...scopeValues(operation), operation.operationId]))

export async function openOperationJournal(path: string, patienceMs?: number): Promise<OperationJournal> {
  const settle = (opened: DatabaseSync) => {
    opened.exec(schema)
    opened
      .prepare(
        `UPDATE operations SET updated_at = ?,
          state = CASE state WHEN 'running' THEN 'unknown' ELSE 'cancelled' END
          WHERE state IN ('running', 'accepted')`,
      )
      .run(Date.now())
    opened.exec(needed)
  }
  // Without a journal nobody could even sign out.
  const { database, close } = await openReplaceableDatabase(path, settle, patienceMs)
  let isClosed = false
  const assertOpen = () => {
    if (isClosed) throw new Error('Operation journal is closed')
  }

  const find = (key: string): OperationReceipt | null => {
    const row = database.prepare(`SELECT ${receiptColumns} FROM operations WHERE operation_key = ?`).get(key)
    return (row as unknown as OperationReceipt | undefined) ?? null
  }

  function record(operation: OperationBinding, key: string): ReturnType<OperationJournal['accept']> {
    const stored = find(key)
    if (stored) {
      if (stored.requestHash !== operation.requestHash || stored.invocationId !== operation.invocationId) {
        throw new Error('Operation already exists with a different native invocation; reconcile its receipt')
      }
      return { fresh: false, receipt: stored }
    }
    const now = Date.now()
    database
      .prepare(`DELETE FROM operations WHERE state IN ('completed', 'failed', 'cancelled') AND updated_at < ?`)
      .run(now - keepMs)
    const { count } = database.prepare('SELECT count(*) AS count FROM operations').get() as { count: number }
    // One busy agent must not lock out the others. What the cloud has a report of never comes again.
    if (count >= mostRows) {
      database.exec(`DELETE FROM operations WHERE operation_key = (
        SELECT operation_key FROM operations WHERE state NOT IN ('accepted', 'running') ORDER BY updated_at LIMIT 1
      )`)
    }
    const { operationId, invocationId, requestHash } = operation
    database
      .prepare(`INSERT INTO operations VALUES (?, ?, ?, ?, ?, ?, ?, 'accepted', ?, ?)`)
      .run(key, ...scopeValues(operation), operationId, invocationId, requestHash, now, now)
    return { fresh: true, receipt: find(key)! }
  }

  function move(operation: OperationBinding, from: OperationState, to: OperationState, refusal: string) {
    assertOpen()
    checkBinding(operation)
    const key = keyOf(operation)
    const { changes } = database
      .prepare(
        `UPDATE operations SET state = ?, updated_at = ?
          WHERE operation_key = ? AND request_hash = ? AND invocation_id = ? AND state = ?`,
      )
      .run(to, Date.now(), key, operation.requestHash, operation.invocationId, from)
    if (Number(changes) !== 1) throw new Error(refusal)
    return find(key)!
  }

  return {
    accept(operation) {
      assertOpen()
      checkBinding(operation)
      database.exec('BEGIN IMMEDIATE')
      try {
        const accepted = record(operation, keyOf(operation))
        database.exec('COMMIT')
        return accepted
      } catch (error) {
        database.exec('ROLLBACK')
        throw error
      }
    },
    start: (operation) =>
      move(operation, 'accepted', 'running', 'Operation cannot be dispatched; reconcile its receipt'),
    finish: (operation, state) => move(operation, 'running', state, 'Operation cannot settle; reconcile its receipt'),
    counts(scope) {
      assertOpen()
      checkScope(scope)
      const rows = database
        .prepare(
          `SELECT state, count(*) AS count FROM operations
            WHERE organization_id = ? AND device_id = ? AND pairing_generation = ? GROUP BY state`,
        )
        .all(...scopeValues(scope)) as unknown as { state: OperationState; count: number }[]
      return Object.fromEntries(rows.map(({ state, count }) => [state, count]))
    },
    get(operation) {
      assertOpen()
      checkBinding(operation)
      return find(keyOf(operation))
    },
    close() {
      isClosed = true
      close()
    },
  }
}
