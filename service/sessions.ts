import { readFileSync, renameSync, writeFileSync } from 'node:fs'
import type { Device, DeviceGrant } from './workspace.ts'

export interface Session {
  readonly userId: string
  readonly organizationId: string | null
}

/** Bearer tokens. With a file they outlive a restart of the service. */
export interface Sessions {
  find(token: string): Session | undefined
  add(token: string, session: Session): void
  revokeAll(): void
}

export interface SavedDevices {
  readonly keys: Readonly<Record<string, string>>
  readonly organizations: Readonly<
    Record<string, { devices: Device[]; deviceGrants: DeviceGrant[]; allAgentsAccess: string[] }>
  >
}

interface SavedState {
  port?: number
  tokens?: Record<string, Session>
  devices?: SavedDevices
}

export function readSavedState(file: string): SavedState {
  try {
    return JSON.parse(readFileSync(file, 'utf8')) as SavedState
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return {}
    throw error
  }
}

export function writeSavedState(file: string, changes: SavedState): void {
  const next = { ...readSavedState(file), ...changes }
  writeFileSync(`${file}.tmp`, JSON.stringify(next, null, 2), { mode: 0o600 })
  renameSync(`${file}.tmp`, file)
}

export function createSessions(file?: string): Sessions {
  const tokens = new Map(Object.entries((file && readSavedState(file).tokens) || {}))
  const save = () => {
    if (file) writeSavedState(file, { tokens: Object.fromEntries(tokens) })
  }
  return {
    find: (token) => tokens.get(token),
    add(token, session) {
      tokens.set(token, session)
      save()
    },
    revokeAll() {
      tokens.clear()
      save()
    },
  }
}
