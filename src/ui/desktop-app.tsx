import { useEffect, useState } from 'react'
import { buildSettings } from '#shared/build-settings.ts'
import { crashMark, earlyReads, standIn } from './early.ts'
import { loadLateCode } from '#ui/base/common/late-code.ts'
import { takeOver, untilDataIsThere } from '#ui/workspace/last-view/hand-over.ts'
import { WorkspaceEntry } from '#ui/workspace/workspace-entry.tsx'
import type { TrackSendTiming } from '#ui/state/controller/send-timing.ts'
import type { ActivityRuntime, WorkspaceController } from '#ui/state/controller/types.ts'
import { createWorkspaceController } from '#ui/state/controller/workspace-controller.ts'

const activityRuntime: ActivityRuntime = {
  isForeground: () => document.visibilityState === 'visible' && document.hasFocus(),
  onFocus(callback) {
    const end = new AbortController()
    addEventListener('focus', callback, { signal: end.signal })
    document.addEventListener('visibilitychange', callback, { signal: end.signal })
    return () => end.abort()
  },
}

const hasAnalytics = /^phc_[a-z\d]{20,}$/i.test(buildSettings.analyticsKey)

/** Until the analytics are there, nothing takes the timing of a send. */
let trackSendTiming: TrackSendTiming | null = null

/** Nobody's work depends on them: without them, all goes on as ever. */
async function startAnalytics(workspace: WorkspaceController, signal: AbortSignal): Promise<void> {
  const analytics = await import('#ui/workspace/analytics/start-analytics.ts')
  if (signal.aborted) return
  trackSendTiming = analytics.startAnalytics(workspace, signal)
  signal.addEventListener('abort', () => (trackSendTiming = null))
}

/** The build names this script by its content, so it stands for the whole of it. */
const build = new URL(import.meta.url).pathname

/** What the first view does without. */
async function startTheRest(workspace: WorkspaceController, signal: AbortSignal): Promise<void> {
  await viewStands.promise
  const [{ keepLastView }, { watchForTouch }] = await Promise.all([
    import('#ui/workspace/last-view/keep-last-view.ts'),
    import('#ui/base/common/watch-for-touch.ts'),
  ])
  if (signal.aborted) return
  signal.addEventListener('abort', keepLastView(workspace, build))
  signal.addEventListener('abort', watchForTouch())
}

const viewStands = Promise.withResolvers<void>()

/** Before its first frame the page waits for the core now and then. It is not idle then. */
const isShown = Promise.withResolvers<void>()
if (!standIn) isShown.resolve()

function createController(): WorkspaceController {
  if (!globalThis.quillmar || !earlyReads) throw new Error('The page runs outside of the application')
  const { status, persistence } = earlyReads
  return createWorkspaceController(
    { ...globalThis.quillmar, status },
    {
      persistence,
      activityRuntime,
      ...(hasAnalytics && { trackSendTiming: (options) => trackSendTiming?.(options) ?? null }),
      async whenIdle() {
        await isShown.promise
        await new Promise((resolve) => requestIdleCallback(resolve, { timeout: 1000 }))
        crashMark.viewStands()
        viewStands.resolve()
        void loadLateCode()
      },
    },
  )
}

interface StartedWorkspace {
  readonly workspace: WorkspaceController
  readonly started: Promise<void>
}

function startWorkspace(): StartedWorkspace {
  const workspace = createController()
  const started = workspace.start()
  // Whoever shows it tells of the failure.
  started.catch(() => undefined)
  return { workspace, started }
}

let first: StartedWorkspace | null = null

/** Reads what is stored before anything is drawn, which then finds it. */
export async function startFirstWorkspace(): Promise<void> {
  first = startWorkspace()
  if (standIn) await untilDataIsThere(first.workspace, standIn)
}

/** After a crash the page begins with a new one. */
function takeWorkspace(): StartedWorkspace {
  const started = first ?? startWorkspace()
  first = null
  return started
}

/** The page's one workspace, for as long as it is shown. */
export function DesktopApp() {
  const [{ workspace, started }] = useState(takeWorkspace)
  const [failure, setFailure] = useState<unknown>(null)

  useEffect(() => {
    const life = new AbortController()
    if (hasAnalytics) startAnalytics(workspace, life.signal).catch(() => undefined)
    if (standIn) void takeOver(workspace, standIn).finally(isShown.resolve)
    void startTheRest(workspace, life.signal)
    // When the page goes, the cache may be closed already.
    const storeDraft = () => void workspace.flushDraft().catch(() => undefined)
    addEventListener('beforeunload', storeDraft, { signal: life.signal })
    started.catch(setFailure)
    return () => {
      life.abort()
      void workspace.dispose()
    }
  }, [workspace, started])

  if (failure) throw failure
  return <WorkspaceEntry workspace={workspace} />
}
