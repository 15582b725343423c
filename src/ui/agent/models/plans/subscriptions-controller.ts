import { errorText } from '#shared/api-error.ts'
import { createSnapshotStore, type ReadableStore } from '#shared/snapshot-store.ts'
import {
  type AgentScope,
  expectedSubscriptionAction,
  readCachedSubscriptions,
  rememberSubscriptions,
  subscriptionLoadFailure,
} from '#ui/base/common/subscription-helpers.ts'
import type { ApiClient } from '#ui/state/api/api-client.ts'
import type { SubscriptionAction, SubscriptionState } from '#ui/state/api/records.ts'
import { isSubscriptionActionApplied, platformBillingAction } from '#ui/state/controller/subscription-change.ts'

const readBackMs = 2000

export interface SubscriptionsState {
  readonly data: SubscriptionState | null
  /** A change is under way, until the settings show it. */
  readonly pending: boolean
  readonly error: string | null
  /** To which provider the last sign-in went that was started here. */
  readonly signInProvider: string | null
}

export interface SubscriptionsController extends ReadableStore<SubscriptionsState> {
  load(): Promise<void>
  /** Has the provider asked anew which models the plan holds. False after a failure. */
  refreshModels(provider: string): Promise<boolean>
  /** True once the settings show the change. One change at a time. */
  update(action: SubscriptionAction): Promise<boolean>
  select(provider: string, model: string, reasoning?: string): Promise<boolean>
  switchToQuillmar(): Promise<boolean>
  /** Ends the sharing of the agent, without which no personal plan can be used. */
  makePrivate(refreshWorkspace: () => Promise<void>): Promise<boolean>
  close(): void
}

export interface SubscriptionsOptions {
  readonly api: {
    readonly sidebar: Pick<ApiClient['sidebar'], 'subscriptions' | 'updateSubscriptions'>
    readonly agents: Pick<ApiClient['agents'], 'share'>
  }
  readonly scope: AgentScope
  /** The service carries out the choice of a plan, also when the person leaves the agent before it counts. */
  readonly onPlanChosen: () => void
  /** The agent answers with another model now. */
  readonly onModelApplied: () => void
}

interface AwaitedAction {
  readonly action: SubscriptionAction
  readonly settle: (isApplied: boolean) => void
}

const changesModel = ({ action_name }: SubscriptionAction) => action_name === 'select' || action_name === 'platform'

/** Reads and changes on whose plan one agent answers, and follows sign-ins to their end. */
export function createSubscriptionsController({
  api,
  scope,
  onPlanChosen,
  onModelApplied,
}: SubscriptionsOptions): SubscriptionsController {
  const { organizationId, agentId } = scope
  const store = createSnapshotStore<SubscriptionsState>({
    data: readCachedSubscriptions<SubscriptionState>(scope),
    pending: false,
    error: null,
    signInProvider: null,
  })
  const set = (change: Partial<SubscriptionsState>) => store.set({ ...store.getSnapshot(), ...change })
  let reading: AbortController | null = null
  let isWriting = false
  let isOpen = true
  let awaited: AwaitedAction | null = null
  let timer: ReturnType<typeof setTimeout> | undefined
  /** The error tells of a read, and not of a change. */
  let hasReadFailed = false

  /** Whether there is something to see soon. */
  const isUnsettled = () => {
    const { data } = store.getSnapshot()
    return awaited !== null || (data?.available === true && data.login?.done === false && data.login.pending)
  }

  function readAgainSoon(): void {
    clearTimeout(timer)
    if (isOpen && isUnsettled()) timer = setTimeout(() => void read(), readBackMs)
  }

  function settle(isApplied: boolean): void {
    const ended = awaited
    awaited = null
    if (!ended) return
    set({ pending: false })
    ended.settle(isApplied)
    if (isApplied && changesModel(ended.action)) onModelApplied()
  }

  function take(data: SubscriptionState): void {
    rememberSubscriptions(scope, data)
    set({ data })
    if (awaited && isSubscriptionActionApplied(awaited.action, data)) settle(true)
    readAgainSoon()
  }

  async function read(provider?: string): Promise<boolean> {
    // Only a question to the provider takes the place of a read that runs.
    if (isWriting || (reading && !provider)) return false
    reading?.abort()
    clearTimeout(timer)
    if (provider) set({ error: null })
    const current = (reading = new AbortController())
    const { signal } = current
    try {
      const data = await api.sidebar.subscriptions({ organizationId, agentId, refreshProvider: provider, signal })
      if (signal.aborted) return false
      reading = null
      if (hasReadFailed) set({ error: null })
      hasReadFailed = false
      take(data)
      return true
    } catch (thrown) {
      if (signal.aborted) return false
      reading = null
      const { retry, error } = subscriptionLoadFailure(awaited !== null, thrown)
      // The change that is waited for has nothing to do with a list of models that cannot be read.
      if (!retry && !provider) {
        settle(false)
        hasReadFailed = true
        set({ error, pending: false })
      }
      readAgainSoon()
      return false
    }
  }

  /** Nothing is read while something changes. A change counts also when the view is closed meanwhile. */
  async function write<T>(change: () => Promise<T>, failure: string): Promise<T | null> {
    if (isWriting || awaited) return null
    reading?.abort()
    reading = null
    clearTimeout(timer)
    isWriting = true
    hasReadFailed = false
    set({ pending: true, error: null })
    try {
      const answer = await change()
      isWriting = false
      return answer
    } catch (error) {
      isWriting = false
      set({ pending: false, error: errorText(error, failure) })
      void read()
      return null
    }
  }

  async function update(action: SubscriptionAction): Promise<boolean> {
    // Only a sign-in has a method, as in "openai/device-code".
    if (typeof action.method === 'string') set({ signInProvider: action.method.split('/', 1)[0]! })
    const answer = await write(
      () => api.sidebar.updateSubscriptions({ organizationId, agentId, body: action }),
      'Could not update subscriptions. Refresh and try again.',
    )
    if (!answer) return false
    if ('pending' in answer) {
      if (action.action_name === 'select') onPlanChosen()
      if (!isOpen) {
        set({ pending: false })
        return false
      }
      const { promise, resolve } = Promise.withResolvers<boolean>()
      awaited = { action: expectedSubscriptionAction(action, answer), settle: resolve }
      readAgainSoon()
      return promise
    }
    set({ pending: false })
    take(answer)
    if (changesModel(action)) onModelApplied()
    return true
  }

  return {
    getSnapshot: store.getSnapshot,
    subscribe: store.subscribe,
    update,

    async load() {
      isOpen = true
      set({ error: null, pending: isWriting || awaited !== null })
      await read()
    },

    refreshModels: (provider) => read(provider),

    async select(provider, model, reasoning) {
      const { data } = store.getSnapshot()
      if (!data?.available) return false
      return update({ action_name: 'select', provider, model, ...(reasoning && { reasoning }), version: data.version })
    },

    async switchToQuillmar() {
      const { data } = store.getSnapshot()
      return data !== null && update(platformBillingAction(data))
    },

    async makePrivate(refreshWorkspace) {
      const { data } = store.getSnapshot()
      if (!data || data.available || !data.can_make_private || data.sharing_version === undefined) return false
      const expectedVersion = data.sharing_version
      const agent = await write(
        () => api.agents.share({ organizationId, agentId, expectedVersion, visibility: 'private', revokeAccess: true }),
        'The agent could not be made private. Try again.',
      )
      if (!agent) return false
      rememberSubscriptions(scope, null)
      set({ data: null, pending: false })
      const [isRead, workspace] = await Promise.all([
        read(),
        refreshWorkspace().then(
          () => true,
          () => false,
        ),
      ])
      if (!isRead) {
        set({ error: 'The agent is private. Subscription settings could not load. Refresh to try again.' })
      } else if (!workspace) {
        set({ error: 'The agent is private. Refresh the page to update the rest of the workspace.' })
      }
      return true
    },

    close() {
      isOpen = false
      clearTimeout(timer)
      reading?.abort()
      reading = null
      const ended = awaited
      awaited = null
      ended?.settle(false)
      set({ pending: false })
    },
  }
}
