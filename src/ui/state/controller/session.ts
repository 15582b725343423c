import type { SessionSnapshot } from '#bridge/records.ts'
import { errorText, TavApiError } from '#shared/api-error.ts'
import { pause } from '#shared/clock.ts'
import { cacheScopeKey, conversationKey } from '#shared/keys.ts'
import { singleFlight } from '#shared/single-flight.ts'
import type { Me } from '../api/records.ts'
import { rosterPage } from '../cache/local-tables.ts'
import { createCacheBridgePersistence } from '../cache/persistence.ts'
import type { CachePersistence, WorkspaceCache } from '../cache/types.ts'
import { createWorkspaceCache } from '../cache/workspace-cache.ts'
import { startBackgroundSync } from './background-sync.ts'
import { closeConversation } from './close-conversation.ts'
import { draftFailure, joinDrafts } from './composer.ts'
import { detachCache } from './detach-cache.ts'
import { createThreadReturns } from './deleted-thread.ts'
import { deliverHeldMessages } from './held-messages.ts'
import { saveQuietly } from './local-save.ts'
import { loseAgent } from './lose-agent.ts'
import type { NavigationLinkHandler } from './navigation-links.ts'
import { draftsLost } from './reply-error.ts'
import { emptyWorkspace } from './snapshot.ts'
import type { ControllerState } from './state.ts'
import type { ActivityRuntime, WorkspaceController } from './types.ts'

type SignedIn = Extract<SessionSnapshot, { state: 'signed_in' }>

const emptyRetryMs = 5000
const longestRetryMs = 60_000
const noAgents = 'Could not load your agents.'

const unseen: ActivityRuntime = { isForeground: () => false, onFocus: () => () => undefined }

function every(callback: () => void, ms: number): () => void {
  const timer = setInterval(callback, ms)
  return () => clearInterval(timer)
}

const mayUseLocalAgents = (me: Me | undefined): boolean =>
  me?.enabled_features?.includes('desktop_local_agents') ?? false

/** Gives the workspace of a session: the old one is gone before anything of the new one is read. */
export function createSessionFollower(
  state: ControllerState,
  selectAgent: WorkspaceController['selectAgent'],
  links: Pick<NavigationLinkHandler, 'sessionChanged' | 'ready'>,
): (session: SessionSnapshot) => Promise<void> {
  const { api, bridge, options } = state

  function persistenceOf(scopeKey: string): CachePersistence | undefined {
    if (options.persistence) return options.persistence(scopeKey)
    return bridge.cacheRequest ? createCacheBridgePersistence(bridge, scopeKey) : undefined
  }

  function startSync(cache: WorkspaceCache, userId: string, organizationId: string) {
    const isCovered = (): boolean => {
      const { creating, localSurface } = state.getSnapshot()
      return creating || localSurface
    }
    const fillWorkspace = singleFlight(() => fillEmptyWorkspace(cache, userId))
    const held = deliverHeldMessages({
      cache,
      api: api.conversations,
      clock: state.deliveryClock,
      isOpen: (draftId) =>
        state.agentId !== null && draftId === conversationKey(state.agentId, state.getSnapshot().conversationId),
      returns: createThreadReturns(state),
    })
    const sync = startBackgroundSync({
      cache,
      every: options.syncRuntime?.every ?? every,
      readMarkers: (agentIds) => api.activity({ organizationId, agentIds }),
      isCurrent: () => state.cache === cache,
      selectedAgent: () => (isCovered() ? null : state.agentId),
      visibleAgent() {
        const { storeOpen, missionControlOpen, appsOpen, conversationId, hostedCodex } = state.getSnapshot()
        const hasOther = storeOpen || missionControlOpen || appsOpen || Boolean(hostedCodex?.thread)
        const isHidden = isCovered() || hasOther || state.isObscured
        return isHidden || conversationId !== 'main' ? null : state.agentId
      },
      activity: { bridge, userId, organizationId, runtime: options.activityRuntime ?? unseen },
      pageChanged(page) {
        if (page !== state.getSnapshot().page) state.publish({ page })
      },
      revoked: (agentId) => loseAgent(state, agentId),
      failed(error) {
        if (cache.agents.size > 0) return console.warn('Background agent sync failed', error)
        state.publish({ error: noAgents })
        void fillWorkspace()
      },
    })
    return {
      viewChanged() {
        held.viewChanged()
        sync.viewChanged()
      },
      stop() {
        held.stop()
        return sync.stop()
      },
    }
  }

  /** Gives what the person should know when there is none. An outage that lasts is no news: `told` says what they know. */
  async function readAccount(
    cache: WorkspaceCache,
    userId: string,
    isCurrent: () => boolean,
    told?: string,
  ): Promise<string | null> {
    try {
      const me = await api.me()
      if (!isCurrent()) return null
      state.publish({ me, localAgentsEnabled: me.id === userId && mayUseLocalAgents(me) })
      saveQuietly(cache.saveAccount(me), 'Account')
      return null
    } catch (error) {
      if (!isCurrent()) return null
      const cached = cache.accounts.get('me')?.value
      const isOutage = !(error instanceof TavApiError) || error.status >= 500
      if (isOutage && mayUseLocalAgents(cached)) state.publish({ localAgentsEnabled: true })
      if (cached) return null
      const text = told ?? errorText(error, 'Could not load your account.')
      if (isOutage) void readMissingAccount(cache, userId, isCurrent, text)
      return text
    }
  }

  /** Until the next start nobody else would ask for it. */
  async function readMissingAccount(
    cache: WorkspaceCache,
    userId: string,
    isCurrent: () => boolean,
    told: string,
  ): Promise<void> {
    await pause(longestRetryMs)
    if (!isCurrent() || state.getSnapshot().me) return
    await readAccount(cache, userId, isCurrent, told)
    const { me, error } = state.getSnapshot()
    if (me && error === told) state.publish({ error: null })
  }

  /** Without stored agents the person can do nothing, so the service is asked often until it answers. */
  async function fillEmptyWorkspace(cache: WorkspaceCache, userId: string): Promise<void> {
    const isOpen = () => state.cache === cache
    const readAgents = () =>
      cache.agents.utils.refetch({ throwOnError: true }).then(
        () => true,
        () => false,
      )
    do await pause(emptyRetryMs)
    while (isOpen() && !(await readAgents()))
    if (!isOpen()) return
    const { me, error } = state.getSnapshot()
    if (error === noAgents) state.publish({ error: null })
    if (!me) void readAccount(cache, userId, isOpen)
    if (state.agentId === null) await selectAgent(null, { keepScreens: true })
  }

  /** Opens the selected conversation once more, with what is stored of it by now. */
  function showStored(agentId: string | null): void {
    const { conversationId } = state.getSnapshot()
    if (agentId !== null) void selectAgent(agentId, { conversationId, recordHistory: false, keepScreens: true })
  }

  /** Drafts that could not be read at the start are tried again until they show. */
  async function showLateDrafts(cache: WorkspaceCache, isOpen: () => boolean): Promise<void> {
    const canRead = () =>
      cache.readDrafts().then(
        () => true,
        () => false,
      )
    for (let wait = emptyRetryMs; !(await canRead()); wait = Math.min(wait * 2, longestRetryMs)) {
      await pause(wait)
      if (!isOpen()) return
    }
    if (!isOpen()) return
    const { agentId } = state
    const saved = joinDrafts(state, cache)
    // The composer shows only a part of the draft, which must not be saved as the whole.
    state.agentId = null
    showStored(agentId)
    await saved.catch((error: unknown) => {
      if (isOpen()) state.publish({ error: errorText(error, draftFailure) })
    })
  }

  async function reportLoss(cache: WorkspaceCache, isOpen: () => boolean): Promise<void> {
    // What cannot be read now is told at the next start.
    const isLost = await cache.takeLoss().catch(() => false)
    if (isLost && isOpen()) state.publish({ error: draftsLost })
  }

  async function openWorkspace(session: SignedIn, isCurrent: () => boolean): Promise<void> {
    const { userId, organizationId } = session
    if (organizationId === null) return
    const persistence = persistenceOf(cacheScopeKey(userId, organizationId))
    const cache = createWorkspaceCache({ api, organizationId, persistence })
    state.cache = cache
    // What cannot be read now is tried again below.
    await cache.showLastView().catch(() => undefined)
    if (!isCurrent()) return
    state.unjoinedDrafts = cache.drafts.isReady() ? null : new Map()
    const knownAgents = cache.agents.toArray
    state.publish({
      session,
      data: cache,
      organizationId,
      me: cache.accounts.get('me')?.value ?? null,
      page: cache.pages.get(rosterPage)?.value ?? null,
    })
    const isOpen = () => isCurrent() && state.cache === cache
    const selected = selectAgent(cache.selections.get('workspace')?.agentId)
    const account = readAccount(cache, userId, isOpen)
    await options.whenIdle?.()
    if (!isOpen()) return
    try {
      await cache.hydrate()
    } catch (error) {
      // The service has these rows too.
      if (isOpen()) state.publish({ error: errorText(error, 'Local cache is unavailable.') })
    }
    if (!isOpen()) return
    state.sync = startSync(cache, userId, organizationId)
    // The service may have answered before anybody listened.
    for (const { id } of knownAgents) if (!cache.agents.has(id)) loseAgent(state, id)
    const { agentId, conversation } = state
    const key = agentId === null ? null : conversationKey(agentId, state.getSnapshot().conversationId)
    if (state.unjoinedDrafts) void showLateDrafts(cache, isOpen)
    // Whoever chose another agent before all rows were read has seen nothing of it yet.
    else if (key !== null && !conversation && cache.conversations.has(key)) showStored(agentId)
    await selected
    if (isCurrent()) links.ready()
    const accountProblem = await account
    // Last, since an agent that is opened takes the message away.
    if (accountProblem !== null && isOpen()) state.publish({ error: state.getSnapshot().error ?? accountProblem })
    await reportLoss(cache, isOpen)
  }

  return async (session) => {
    const current = ++state.session
    const isCurrent = (): boolean => state.session === current
    state.selection++
    closeConversation(state)
    state.agentId = null
    state.unjoinedDrafts = null
    state.history.reset()
    const detached = detachCache(state)
    const isStart = state.getSnapshot().session.navigationGeneration === undefined
    const hasWorkspace = session.state === 'signed_in' && session.organizationId !== null
    // At the start the window shows the stored workspace at once, not an empty one for a moment before.
    if (!isStart || !hasWorkspace) {
      state.publish({ ...emptyWorkspace, session })
      links.sessionChanged()
    }
    await detached
    if (!isCurrent() || session.state !== 'signed_in') return
    try {
      await openWorkspace(session, isCurrent)
    } catch (error) {
      if (isCurrent()) state.publish({ session, error: errorText(error, 'Local cache is unavailable.') })
    }
  }
}
