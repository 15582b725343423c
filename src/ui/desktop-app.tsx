import { useEffect, useState } from 'react'
import { buildSettings } from '#shared/build-settings.ts'
import { crashMark, earlyReads } from './early.ts'
import { loadLateCode } from '#ui/base/common/late-code.ts'
import { WorkspaceEntry } from '#ui/workspace/workspace-entry.tsx'
import type { SendTimingReport } from '#ui/state/controller/send-timing.ts'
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

/** Takes the timing of each send. Until the analytics are there, nothing does. */
let reportSendTiming: ((report: SendTimingReport) => void) | null = null

/** Nobody's work depends on them: without them, all goes on as ever. */
async function startAnalytics(workspace: WorkspaceController, signal: AbortSignal): Promise<void> {
  const analytics = await import('#ui/workspace/analytics/start-analytics.ts')
  if (signal.aborted) return
  reportSendTiming = analytics.startAnalytics(workspace, signal)
  signal.addEventListener('abort', () => (reportSendTiming = null))
}

function createController(): WorkspaceController {
  if (!globalThis.quillmar || !earlyReads) throw new Error('The page runs outside of the application')
  const { status, persistence } = earlyReads
  return createWorkspaceController(
    { ...globalThis.quillmar, status },
    {
      persistence,
      activityRuntime,
      ...(hasAnalytics && { reportSendTiming: (report) => reportSendTiming?.(report) }),
      async whenIdle() {
        await new Promise((resolve) => requestIdleCallback(resolve, { timeout: 1000 }))
        crashMark.viewStands()
        void loadLateCode()
      },
    },
  )
}

/** The page's one workspace, for as long as it is shown. */
export function DesktopApp() {
  const [workspace] = useState(createController)
  const [failure, setFailure] = useState<unknown>(null)

  useEffect(() => {
    const life = new AbortController()
    if (hasAnalytics) startAnalytics(workspace, life.signal).catch(() => undefined)
    workspace.start().catch(setFailure)
    return () => {
      life.abort()
      void workspace.dispose()
    }
  }, [workspace])

  if (failure) throw failure
  return <WorkspaceEntry workspace={workspace} />
}
