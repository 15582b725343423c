import type { EgressRouteRequest, EgressRouteState } from '#bridge/agent-browsers.ts'
import { type Clock, systemClock } from '#shared/clock.ts'
import { checkedRequest, type EgressIdentity } from './request.ts'
import type { BrowserEgressRoute } from './route.ts'

export interface BrowserEgressRoutesOptions {
  /** Null unless somebody is signed in to an organization. */
  identity(): EgressIdentity | null
  /** Answers the address of a route. `prepare` has the service make ready what the route needs. */
  lease(request: EgressRouteRequest, prepare: boolean, signal: AbortSignal): Promise<string>
  changed(request: EgressRouteRequest, state: EgressRouteState): void
  connect(address: string, options: { changed(state: EgressRouteState): void }): BrowserEgressRoute
  readonly renewMs?: number
  readonly clock?: Clock
}

/** Whose web traffic goes through this computer: one route for each agent at most. */
export interface BrowserEgressRoutes {
  /** Null when this computer has no route for the agent. */
  status(request: unknown): EgressRouteState | null
  /** Opens a route that the person did not ask for here. */
  attach(request: unknown): Promise<EgressRouteState>
  /** What the person chose. */
  set(request: unknown, enabled: unknown): Promise<EgressRouteState>
  /** Ends what was attached for other agents than these. */
  retain(requests: readonly unknown[]): void
  close(): void
}

interface Entry {
  readonly request: EgressRouteRequest
  readonly isAutomatic: boolean
  readonly lifetime: AbortController
  state: EgressRouteState
  isBusy: boolean
  route: BrowserEgressRoute | null
  stopRenewal(): void
}

export function createBrowserEgressRoutes(options: BrowserEgressRoutesOptions): BrowserEgressRoutes {
  const { identity, lease, changed, connect, renewMs = 30_000, clock = systemClock } = options
  const entries = new Map<string, Entry>()
  const check = (request: unknown) => checkedRequest(request, identity())

  function end(entry: Entry): void {
    entry.lifetime.abort(new Error('Browser route disconnected'))
    entry.stopRenewal()
    entry.route?.close()
  }
  function remove(entry: Entry): void {
    end(entry)
    if (entries.get(entry.request.agentId) === entry) entries.delete(entry.request.agentId)
  }
  function record(entry: Entry, state: EgressRouteState): void {
    entry.state = state
    if (entries.get(entry.request.agentId) === entry) changed(entry.request, state)
  }
  function assertCurrent({ lifetime, request }: Entry): void {
    lifetime.signal.throwIfAborted()
    check(request)
  }
  async function leaseFor(entry: Entry, prepare: boolean): Promise<string> {
    const address = await lease(entry.request, prepare, entry.lifetime.signal)
    assertCurrent(entry)
    return address
  }

  function renewLater(entry: Entry): void {
    const renew = async () => {
      try {
        check(entry.request)
        entry.route!.renew(await leaseFor(entry, false))
        renewLater(entry)
      } catch {
        // It stays known as disconnected until somebody attaches it again.
        end(entry)
      }
    }
    entry.stopRenewal = clock.after(renewMs, () => void renew())
  }

  async function switchOff(entry: Entry): Promise<EgressRouteState> {
    entry.isBusy = true
    try {
      const state = await entry.route!.setEnabled(false)
      end(entry)
      remove(entry)
      return state
    } finally {
      entry.isBusy = false
    }
  }

  async function open(request: EgressRouteRequest, wanted: boolean | undefined): Promise<EgressRouteState> {
    const entry: Entry = {
      ...{ request, isAutomatic: wanted === undefined, lifetime: new AbortController() },
      ...{ state: { enabled: wanted ?? true, connected: false }, isBusy: true, route: null, stopRenewal: () => {} },
    }
    entries.set(request.agentId, entry)
    try {
      const address = await leaseFor(entry, wanted !== false)
      const route = connect(address, {
        changed(state) {
          record(entry, state)
          if (state.connected) return
          entry.stopRenewal()
          entry.lifetime.abort(new Error('Browser route disconnected'))
        },
      })
      entry.route = route
      const state = await (wanted === undefined ? route.ready() : route.setEnabled(wanted))
      assertCurrent(entry)
      record(entry, state)
      if (state.enabled) renewLater(entry)
      else remove(entry)
      return state
    } catch (error) {
      end(entry)
      record(entry, { enabled: true, connected: false })
      // What was wanted in vain must not be told as what is.
      remove(entry)
      throw error
    } finally {
      entry.isBusy = false
    }
  }

  async function change(asked: unknown, wanted?: boolean): Promise<EgressRouteState> {
    const request = check(asked)
    const last = entries.get(request.agentId)
    if (last?.isBusy && wanted === undefined) throw new Error('Browser routing is already changing')
    if (last && !last.isBusy && last.state.connected) {
      if (wanted === false) return switchOff(last)
      if (last.state.enabled) return last.state
    }
    if (last) remove(last)
    return open(request, wanted)
  }

  return {
    status: (request) => entries.get(check(request).agentId)?.state ?? null,
    attach: (request) => change(request),
    async set(request, enabled) {
      if (typeof enabled !== 'boolean') throw new Error('Invalid browser route')
      return change(request, enabled)
    },
    retain(requests) {
      const kept = new Set(requests.map((request) => check(request).agentId))
      for (const entry of [...entries.values()]) {
        if (entry.isAutomatic && !kept.has(entry.request.agentId)) remove(entry)
      }
    },
    close() {
      for (const entry of [...entries.values()]) remove(entry)
    },
  }
}
