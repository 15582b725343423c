import type { DesktopBridge } from '#bridge/operations.ts'
import type { SessionSnapshot } from '#bridge/records.ts'
import { cacheScopeKey } from '#shared/keys.ts'
import { type CrashMark, withoutView } from './crash-mark.ts'
import { agentsTable, localTables, openLastView, schemaVersion } from './local-tables.ts'
import { createCacheBridgePersistence } from './persistence.ts'
import type { Row } from './rows.ts'
import type { CachePersistence } from './types.ts'

export interface EarlyReads {
  /** The session as the core told it last, without asking again. */
  status(): Promise<SessionSnapshot>
  /** The cache of a scope. What was read early answers the first load of the same rows. */
  persistence(scopeKey: string): CachePersistence
}

/** Reads what the last view needs while most of the page's code is still on its way. */
export function createEarlyReads(
  bridge: Pick<DesktopBridge, 'status' | 'onSession' | 'cacheRequest'>,
  mark?: Pick<CrashMark, 'isSet' | 'viewBegins'>,
): EarlyReads {
  // Only the page writes to the cache, and it does so through what is given out below. Until then nothing goes stale.
  const reads = new Map<string, Promise<readonly Row[]>>()
  /** Whoever opens the first cache gets what was read. Later ones read for themselves. */
  let isGivenOut = false

  let early: { readonly scopeKey: string; readonly stored: CachePersistence } | undefined

  function open(scopeKey: string): CachePersistence {
    const stored = createCacheBridgePersistence(bridge, scopeKey)
    return mark?.isSet() ? withoutView(stored) : stored
  }

  let latestSession = bridge.status()
  // For as long as the page is there.
  bridge.onSession((session) => {
    latestSession = Promise.resolve(session)
    if (session.state !== 'signed_in') reads.clear()
  })

  const keyOf = (scopeKey: string, [collection, version, mode, ids]: Parameters<CachePersistence['load']>) =>
    JSON.stringify([scopeKey, collection, version, mode, ids])

  async function readLastView(): Promise<void> {
    const session = await latestSession
    if (session.state !== 'signed_in' || session.organizationId === null) return
    const scopeKey = cacheScopeKey(session.userId, session.organizationId)
    const stored = open(scopeKey)
    early = { scopeKey, stored }
    mark?.viewBegins()
    await openLastView((table, ids) => {
      const [id, mode] = table === 'agents' ? agentsTable : localTables[table]
      const rows = stored.load(id, schemaVersion, mode, ids)
      if (!isGivenOut) reads.set(keyOf(scopeKey, [id, schemaVersion, mode, ids]), rows)
      return rows
    })
  }
  // Whoever needs the rows asks again, and then hears of the failure.
  readLastView().catch(() => undefined)

  return {
    status: () => latestSession.catch(bridge.status),
    persistence(scopeKey) {
      if (isGivenOut) return open(scopeKey)
      isGivenOut = true
      const stored = early?.scopeKey === scopeKey ? early.stored : open(scopeKey)
      return {
        ...stored,
        load(...load) {
          const key = keyOf(scopeKey, load)
          const rows = reads.get(key)
          reads.delete(key)
          return rows?.catch(() => stored.load(...load)) ?? stored.load(...load)
        },
      }
    },
  }
}
