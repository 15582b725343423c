import { useEffect, useState } from 'react'
import { lateCode, loadLateCode } from '#ui/base/common/late-code.ts'
import type { WorkspaceController } from '#ui/state/controller/types.ts'
import { DesktopWorkspace } from './desktop-workspace.tsx'
import { DesktopTitleBar } from './welcome/desktop-title-bar.tsx'
import { useShellOf } from '#ui/state/workspace-context.ts'

const useWelcomeScreen = lateCode(() => import('./welcome/welcome-screen.tsx'), { isRare: true })

/** Beyond it, the keyring probably asks for its password, and the window has to say why it is empty. */
const silentMs = 1000

/** The workspace when somebody is signed in, else the way in. */
export function WorkspaceEntry({ workspace }: { workspace: WorkspaceController }) {
  const session = useShellOf(workspace, (snapshot) => snapshot.session)
  const [titleBarSlot, setTitleBarSlot] = useState<Element | null>(null)
  const isKnown = session.navigationGeneration !== undefined
  const isReady = session.state === 'signed_in' && session.organizationId !== null
  const isWelcome = isKnown && !isReady
  const welcome = useWelcomeScreen(isWelcome)
  useEffect(() => {
    if (isWelcome && welcome) void loadLateCode()
  }, [isWelcome, welcome])
  // The wrong screen would flash at every start.
  if (!isKnown) return <OpeningSession />

  return (
    <div className="flex h-full flex-col">
      <DesktopTitleBar slotRef={setTitleBarSlot} />
      <div className="min-h-0 flex-1">
        {isReady ? (
          <DesktopWorkspace workspace={workspace} titleBarSlot={titleBarSlot} />
        ) : (
          welcome && (
            <welcome.WelcomeScreen
              session={session}
              onSignIn={workspace.signIn}
              onSignUp={workspace.signUp}
              onCancel={workspace.signOut}
              beforeRestart={workspace.flushDraft}
            />
          )
        )}
      </div>
    </div>
  )
}

/** While the core has not told yet who is signed in. */
function OpeningSession() {
  const [isLong, setIsLong] = useState(false)
  useEffect(() => {
    const timer = setTimeout(() => setIsLong(true), silentMs)
    return () => clearTimeout(timer)
  }, [])
  return (
    <div role="status" className="grid h-full place-items-center p-6 text-center text-fg-muted">
      {isLong && 'Opening your saved sign-in…'}
    </div>
  )
}
