import type { WorkspaceController, WorkspaceSnapshot } from '#ui/state/controller/types.ts'

/** What the application asks of a service for product analytics. */
export interface AnalyticsClient {
  capture(event: string, properties: object): void
  identify(distinctId: string, properties: { readonly internal_user: boolean }): void
  /** Forgets who the person is. */
  reset(): void
  startRecording(): void
  stopRecording(): void
}

export interface AnalyticsIdentity {
  readonly distinct_id: string
  readonly internal_user: boolean
}

/** Null unless the account on record is that of the person who is signed in. */
export function analyticsIdentityOf({ session, me }: WorkspaceSnapshot): AnalyticsIdentity | null {
  if (session.state !== 'signed_in' || me?.id !== session.userId || !me.analytics_distinct_id) return null
  return { distinct_id: me.analytics_distinct_id, internal_user: me.analytics_internal === true }
}

const privateSurface = '[data-local-agent-surface]'

/**
 * Records the session of the person who is signed in, and nothing while a local agent is on the screen. Returns what
 * ends it.
 */
export function followRecordingIdentity(
  workspace: Pick<WorkspaceController, 'getShellSnapshot' | 'subscribeShell'>,
  client: AnalyticsClient,
  root: Element,
): () => void {
  /** Whose session is recorded, in which organization. */
  let recorded: string | null = null
  let isKnown = false

  function stop(): void {
    if (recorded !== null) client.stopRecording()
    recorded = null
  }

  function evaluate(): void {
    const snapshot = workspace.getShellSnapshot()
    const isPrivate = snapshot.localSurface || snapshot.hostedCodex !== null
    const identity = isPrivate ? null : analyticsIdentityOf(snapshot)
    if (!identity) {
      observer.disconnect()
      stop()
      if (isKnown) client.reset()
      isKnown = false
      return
    }
    const key = JSON.stringify([identity.distinct_id, snapshot.organizationId])
    if (key === recorded) return
    stop()
    if (root.querySelector(privateSurface)) {
      // It is about to close: the recording begins when it is gone.
      observer.observe(root, { subtree: true, childList: true, attributeFilter: ['data-local-agent-surface'] })
      return
    }
    observer.disconnect()
    recorded = key
    isKnown = true
    client.identify(identity.distinct_id, { internal_user: identity.internal_user })
    client.startRecording()
  }

  function follow(): void {
    try {
      evaluate()
    } catch {
      // The person's work goes on without it.
    }
  }

  const observer = new MutationObserver(follow)
  const stopFollowing = workspace.subscribeShell(follow)
  follow()
  return () => {
    stopFollowing()
    observer.disconnect()
    stop()
  }
}
