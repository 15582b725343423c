import { lazy } from 'react'
import { createRoot } from 'react-dom/client'
import './styles.css'
import { appearanceApplier } from '#ui/base/appearance/page-appearance.ts'
import { keepEscapeOfCompositions } from '#ui/base/common/composed-text.ts'
import { SignOutButton } from '#ui/base/common/sign-out-button.tsx'
import { dropStrayClicks } from '#ui/base/common/stray-clicks.ts'
import { DesktopApp, startFirstWorkspace } from './desktop-app.tsx'
import { crashMark, standIn } from './early.ts'
import { ErrorBoundary } from '#ui/base/kit/error-boundary.tsx'
import { TooltipProvider } from '#ui/base/kit/tooltip-provider.tsx'
import { DesktopWindowShell } from '#ui/base/shell/desktop-window-shell.tsx'
import type { SettingsDialogs } from '#ui/base/shell/settings-dialogs.ts'
import { loadDevicesDialog } from '#ui/workspace/devices/load-dialog.ts'
import { windowIconFor } from './window-icon.ts'

const container = document.getElementById('root')
if (!container) throw new Error('Desktop root is missing')

// The window shows both as its own.
if (globalThis.quillmar) {
  const { name, channel } = globalThis.quillmar.appInfo
  document.title = name
  document.querySelector<HTMLLinkElement>('link[rel=icon]')!.href = windowIconFor(channel)
}

const dialogs: SettingsDialogs = {
  devices: lazy(loadDevicesDialog),
  subscriptions: lazy(async () => ({
    default: (await import('#ui/agent/models/plans/subscriptions-dialog.tsx')).SubscriptionsDialog,
  })),
}

dropStrayClicks()
keepEscapeOfCompositions()
const root = createRoot(container)

async function show(): Promise<void> {
  await startFirstWorkspace()
  root.render(
    <ErrorBoundary
      title="Quillmar couldn’t show your workspace"
      className="h-full"
      onError={() => {
        crashMark.crashed()
        standIn?.leave()
      }}
      actions={(retry) => <SignOutButton onSignedOut={retry} />}
    >
      <TooltipProvider>
        <DesktopWindowShell dialogs={dialogs}>
          <DesktopApp />
        </DesktopWindowShell>
      </TooltipProvider>
    </ErrorBoundary>,
  )
}

// Late code may need what lies in the same file as this, which is there only once this has run to its end.
void show()

// Not on `beforeunload`, after which the page may still stay.
addEventListener(
  'pagehide',
  () => {
    crashMark.pageLeaves()
    root.unmount()
    appearanceApplier.dispose()
  },
  { once: true },
)
