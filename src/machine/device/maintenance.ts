import { randomBytes } from 'node:crypto'
import { lstatSync, readFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { isObject, isOneOf } from '#shared/checks.ts'
import { parseJson } from '#shared/readers.ts'
import { isDigest } from '../digest.ts'
import { openReplaceableDatabase, type PrivateDatabase } from '../private-database.ts'
import { belongsToUs, isMissing, writePrivateFile } from '../private-files.ts'
import { hasExactly } from './binding.ts'
import { ensureChannelDirectories } from './inventory.ts'
import { channelDirectory, type DeviceProfile } from './profile.ts'

type Place = Pick<DeviceProfile, 'appData' | 'channel'>

const states = ['removing', 'removed', 'available'] as const

/** How the last removal of a channel's devices stands. */
export interface MaintenanceRecord {
  readonly version: 1
  readonly channel: string
  /** New for each removal. */
  readonly operation: string
  readonly state: (typeof states)[number]
}

const removedText = 'The device service was removed. Connect this computer again after removal finishes.'
const fileOf = (place: Place) => join(channelDirectory(place), 'maintenance.json')

/** Answers at once, so that nothing can happen between this look and what depends on it. */
export function readMaintenanceRecord(place: Place): MaintenanceRecord | null {
  const folder = channelDirectory(place)
  try {
    for (const path of [dirname(folder), folder]) {
      const found = lstatSync(path)
      if (!found.isDirectory() || !belongsToUs(found)) throw new Error('Unsafe device channel directory')
    }
    const file = lstatSync(fileOf(place))
    if (!file.isFile() || !belongsToUs(file) || file.size > 2048) throw new Error('Unsafe device maintenance record')
    const record = parseJson(readFileSync(fileOf(place), 'utf8'))
    const isValid =
      isObject(record) &&
      hasExactly(record, ['version', 'channel', 'operation', 'state']) &&
      record.version === 1 &&
      record.channel === place.channel &&
      isDigest(record.operation) &&
      isOneOf(states, record.state)
    if (!isValid) throw new Error('Invalid device maintenance record')
    return record as unknown as MaintenanceRecord
  } catch (error) {
    if (isMissing(error)) return null
    throw error
  }
}

async function writeMaintenanceRecord(place: Place, record: MaintenanceRecord): Promise<void> {
  // One that is not ours to replace stops the write.
  readMaintenanceRecord(place)
  await writePrivateFile(fileOf(place), JSON.stringify(record))
}

/** A removal that runs, or one after which nobody connected this computer again. */
export function activeRemoval(place: Place): MaintenanceRecord | null {
  const record = readMaintenanceRecord(place)
  return record?.state === 'available' ? null : record
}

/** Noted by whoever takes long, and compared before the result counts. */
export const channelGeneration = (place: Place): string | null => readMaintenanceRecord(place)?.operation ?? null

export function assertNotRemoved(place: Place): void {
  if (activeRemoval(place)) throw new Error(removedText)
}

export function assertChannelGeneration(place: Place, noted: string | null): void {
  assertNotRemoved(place)
  if (channelGeneration(place) !== noted) throw new Error('Device channel generation changed')
}

async function openCustody(place: Place): Promise<PrivateDatabase> {
  await ensureChannelDirectories(place)
  return openReplaceableDatabase(join(channelDirectory(place), 'maintenance.sqlite'), (database) =>
    database.exec(`
      CREATE TABLE IF NOT EXISTS custody (id INTEGER PRIMARY KEY CHECK (id = 1));
      INSERT OR IGNORE INTO custody (id) VALUES (1)
    `),
  )
}

/** Runs a short step that no removal may overlap. */
export async function withCustody<T>(place: Place, step: () => Promise<T>): Promise<T> {
  const custody = await openCustody(place)
  try {
    assertNotRemoved(place)
    return await step()
  } finally {
    custody.close()
  }
}

export interface DeviceRemoval {
  /** Only when every profile of the channel has been removed. */
  complete(): Promise<void>
  close(): void
}

/** Keeps everybody else out of the channel until it is closed. */
export async function beginDeviceRemoval(place: Place): Promise<DeviceRemoval> {
  const custody = await openCustody(place)
  const operation = randomBytes(32).toString('hex')
  const record = (state: MaintenanceRecord['state']): MaintenanceRecord => ({
    version: 1,
    channel: place.channel,
    operation,
    state,
  })
  try {
    await writeMaintenanceRecord(place, record('removing'))
  } catch (error) {
    custody.close()
    throw error
  }
  return {
    async complete() {
      if (activeRemoval(place)?.operation !== operation) throw new Error('Device removal changed')
      await writeMaintenanceRecord(place, record('removed'))
    },
    close: custody.close,
  }
}

/** Lets the person connect again after a removal. False when they decline. */
export async function reconcileDeviceRemoval(place: Place, confirm: () => Promise<boolean>): Promise<boolean> {
  const before = readMaintenanceRecord(place)
  if (before?.state === 'removing') throw new Error('Device removal is still in progress')
  if (!(await confirm())) return false
  const custody = await openCustody(place)
  try {
    const now = readMaintenanceRecord(place)
    if (now?.operation !== before?.operation || now?.state !== before?.state) {
      throw new Error('Device removal changed. Connect this computer again.')
    }
    if (now?.state === 'removed') await writeMaintenanceRecord(place, { ...now, state: 'available' })
    return true
  } finally {
    custody.close()
  }
}
