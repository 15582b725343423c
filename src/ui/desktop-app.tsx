import { useEffect, useState } from 'react'
import { crashMark, earlyReads } from './early.ts'
import { loadLateCode } from '#ui/base/common/late-code.ts'
import { WorkspaceEntry } from '#ui/workspace/workspace-entry.tsx'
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

function createController(): WorkspaceController {
  if (!globalThis.quillmar || !earlyReads) throw new Error('The page runs outside of the application')
  const { status, persistence } = earlyReads
  return createWorkspaceController(
    { ...globalThis.quillmar, status },
    {
      persistence,
      activityRuntime,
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
    workspace.start().catch(setFailure)
    return () => void workspace.dispose()
  }, [workspace])

  if (failure) throw failure
  return <WorkspaceEntry workspace={workspace} />
}
