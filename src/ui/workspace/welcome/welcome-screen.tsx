import { useRef, useState } from 'react'
import type { SessionStatus } from '#bridge/records.ts'
import { errorText } from '#shared/api-error.ts'
import { pageBridge } from '#ui/base/common/page-bridge.ts'
import { welcomeBrandTokens, welcomeLayoutStyles, welcomeMotionStyles } from '#ui/base/common/welcome-styles.ts'
import { brandLogoUrl, welcomeFilm } from '#ui/base/kit/assets.ts'
import { Button, IconButton } from '#ui/base/kit/button.tsx'
import { iconRegistry } from '#ui/base/kit/icons/registry.ts'
import { Spinner } from '#ui/base/kit/spinner.tsx'
import { useOpenSettings } from '#ui/base/shell/settings-dialogs.ts'
import { type Film, IntroFilm } from './intro-film.tsx'
import { UpdateButton, type UpdateButtonProps } from './update-button.tsx'

export interface WelcomeScreenProps extends UpdateButtonProps {
  session: SessionStatus
  onSignIn: () => Promise<void>
  /** Without it, no account can be created from here. */
  onSignUp?: () => Promise<void>
  onCancel: () => Promise<void>
  film?: Film
}

export function WelcomeScreen({
  session,
  onSignIn,
  onSignUp,
  onCancel,
  beforeRestart,
  film = welcomeFilm,
}: WelcomeScreenProps) {
  return (
    <main style={welcomeBrandTokens} className={welcomeLayoutStyles.screen}>
      <section className={welcomeLayoutStyles.entry}>
        <Header />
        <div className={`@container my-auto max-w-108 py-8 ${welcomeMotionStyles.message}`}>
          <h1 className={welcomeLayoutStyles.headline}>
            Your agents.
            <br />
            <span className="text-fg-muted">Right here.</span>
          </h1>
          <p className="mt-4 max-w-100 text-ui-lg text-pretty">
            A little help for your big ideas. Bring your tools, start a conversation, and let your agents keep things
            moving.
          </p>
          <WayIn session={session} onSignIn={onSignIn} onSignUp={onSignUp} onCancel={onCancel} />
        </div>
        <footer className="flex min-h-7 items-end justify-between gap-4 text-fg-muted">
          <span className="text-pretty">Your ideas don’t have to wait.</span>
          <UpdateButton beforeRestart={beforeRestart} />
        </footer>
      </section>
      <IntroFilm film={film} />
    </main>
  )
}

function Header() {
  const openAppearance = useOpenSettings('appearance')
  return (
    <header className="flex h-8 shrink-0 items-center gap-2.5 text-ui-lg font-medium">
      <img src={brandLogoUrl} alt="" draggable={false} className="size-8" />
      <span className="min-w-0 flex-1 truncate">{pageBridge.appInfo?.name ?? 'Quillmar'}</span>
      <IconButton
        icon={iconRegistry.Settings2}
        label="Appearance settings"
        variant="plain"
        size="compact"
        onClick={openAppearance}
        className="desktop-window-control"
      />
    </header>
  )
}

/** Why the person is still here. */
function problemOf(session: SessionStatus): string | null {
  if (session.state === 'error') return session.message
  if (session.state === 'signed_out' && session.isExpired)
    return 'You were signed out. Sign in again: what you wrote is kept.'
  // Only somebody without an organization is signed in and sees this screen.
  return session.state === 'signed_in' ? 'This account belongs to no organization yet. Sign in with another one.' : null
}

function WayIn({
  session,
  onSignIn,
  onSignUp,
  onCancel,
}: Pick<WelcomeScreenProps, 'session' | 'onSignIn' | 'onSignUp' | 'onCancel'>) {
  const [failure, setFailure] = useState<string | null>(null)
  const signInButton = useRef<HTMLButtonElement>(null)
  const isSigningIn = session.state === 'signing_in'
  const problem = failure ?? problemOf(session)

  async function run(action: () => Promise<void>) {
    setFailure(null)
    // Whatever was pressed goes or is disabled; this button stays.
    signInButton.current?.focus()
    try {
      await action()
    } catch (error) {
      setFailure(errorText(error, 'Something went wrong. Try again.'))
    }
  }

  return (
    <>
      {problem && (
        <p role="alert" className="mt-6 rounded-lg bg-fg/8 px-3 py-2 text-pretty wrap-anywhere">
          {problem}
        </p>
      )}
      {/* Stacked where the wider label of the waiting button would push the second one down. */}
      <div className={`${problem ? 'mt-4' : 'mt-8'} flex gap-2 @max-[27rem]:max-w-68 @max-[27rem]:flex-col`}>
        <Button
          ref={signInButton}
          variant="primary"
          size="xl"
          busy={isSigningIn}
          onClick={() => void run(onSignIn)}
          className={welcomeMotionStyles.start}
        >
          {isSigningIn && <Spinner label={null} />}
          {isSigningIn ? 'Waiting for your browser' : session.state === 'error' ? 'Try again' : 'Sign in'}
        </Button>
        {onSignUp && (
          <Button
            variant="outline"
            size="xl"
            disabled={isSigningIn}
            onClick={() => void run(onSignUp)}
            className="border-line-strong bg-transparent"
          >
            Create account
          </Button>
        )}
      </div>
      <div className="mt-3 flex min-h-7 flex-wrap items-center gap-x-2 text-ui-compact text-fg-muted">
        {isSigningIn ? (
          <>
            <p role="status">Finish signing in, then come back here.</p>
            <Button variant="link" size="compact" onClick={() => void run(onCancel)}>
              Cancel sign-in
            </Button>
          </>
        ) : (
          <p>Sign in or create an account in your browser.</p>
        )}
      </div>
    </>
  )
}
