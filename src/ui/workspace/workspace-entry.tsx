import { useState } from 'react'
import type { WorkspaceController } from '#ui/state/controller/types.ts'
import { DesktopWorkspace } from './desktop-workspace.tsx'
import { DesktopTitleBar } from './welcome/desktop-title-bar.tsx'
import { WelcomeScreen } from './welcome/welcome-screen.tsx'
import { useShellOf } from '#ui/state/workspace-context.ts'

/** The workspace when somebody is signed in, else the way in. */
export function WorkspaceEntry({ workspace }: { workspace: WorkspaceController }) {
  const session = useShellOf(workspace, (snapshot) => snapshot.session)
  const [titleBarSlot, setTitleBarSlot] = useState<Element | null>(null)
  // The core has not told yet, and the wrong screen would flash at every start.
  if (session.navigationGeneration === undefined) return null

  const isReady = session.state === 'signed_in' && session.organizationId !== null
  return (
    <div className="flex h-full flex-col">
      <DesktopTitleBar slotRef={setTitleBarSlot} />
      <div className="min-h-0 flex-1">
        {isReady ? (
          <DesktopWorkspace workspace={workspace} titleBarSlot={titleBarSlot} />
        ) : (
          <WelcomeScreen
            session={session}
            onSignIn={workspace.signIn}
            onSignUp={workspace.signUp}
            onCancel={workspace.signOut}
            beforeRestart={workspace.flushDraft}
          />
        )}
      </div>
    </div>
  )
}
