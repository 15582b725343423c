import type { NavigationTarget } from '#bridge/records.ts'
import { errorText } from '#shared/api-error.ts'
import type { WorkspaceBridge } from './state.ts'

export interface NavigationLinkOptions {
  readonly bridge: Pick<WorkspaceBridge, 'navigation' | 'onNavigation' | 'acknowledgeNavigation'>
  /** Whether a conversation can be opened now. */
  ready(): boolean
  organizationId(): string | null
  /** Whose workspace is shown; another value means that another has taken its place. */
  owner(): unknown
  sessionGeneration(): number | undefined
  select(agentId: string): Promise<void>
  failed(message: string): void
}

export interface NavigationLinkHandler {
  start(): Promise<void>
  sessionChanged(): void
  /** The workspace may have become ready. */
  ready(): void
  dispose(): void
}

/** Opens the conversations that links and notifications name, each once and the newest last. */
export function createNavigationLinkHandler(options: NavigationLinkOptions): NavigationLinkHandler {
  const { bridge, organizationId, owner, sessionGeneration, select, failed } = options
  let waiting: NavigationTarget | null = null
  let lastRevision = 0
  let isDisposed = false
  let stopListening = (): void => undefined

  async function open(agentId: string, revision: number): Promise<void> {
    const before = owner()
    try {
      await select(agentId)
    } catch (error) {
      const isLatest = !isDisposed && owner() === before && lastRevision === revision
      if (isLatest) failed(errorText(error, 'Could not open the conversation.'))
    }
  }

  function apply(): void {
    if (isDisposed || !waiting || !options.ready()) return
    const { revision, sessionGeneration: generation, target, error } = waiting
    waiting = null
    if (generation !== sessionGeneration()) return
    lastRevision = revision
    // Told again, the revision would be ignored.
    bridge.acknowledgeNavigation(revision).catch(() => undefined)
    if (error !== undefined) failed(error)
    else if (target?.organizationId === organizationId()) void open(target!.agentId, revision)
    else failed('This conversation belongs to another organization. Sign in with that organization to open it.')
  }

  function offer(target: NavigationTarget | null): void {
    if (isDisposed || !target || target.revision <= Math.max(lastRevision, waiting?.revision ?? 0)) return
    waiting = target
    apply()
  }

  return {
    async start() {
      stopListening = bridge.onNavigation(offer)
      offer(await bridge.navigation())
    },
    sessionChanged() {
      if (waiting?.sessionGeneration !== sessionGeneration()) waiting = null
    },
    ready: apply,
    dispose() {
      isDisposed = true
      waiting = null
      stopListening()
    },
  }
}
