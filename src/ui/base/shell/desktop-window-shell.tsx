import { type ReactNode, Suspense, useCallback, useState } from 'react'
import { useAppearance } from '../appearance/page-appearance.ts'
import { calmMotion } from '../common/calm-motion.ts'
import { lateCode } from '../common/late-code.ts'
import { pageBridge } from '../common/page-bridge.ts'
import { useMountEffect } from '../kit/core/use-mount-effect.ts'
import { ErrorBoundary } from '../kit/error-boundary.tsx'
import {
  type BrowserTarget,
  type OpenSettings,
  SettingsDialogContext,
  type SettingsDialogs,
  type SettingsSection,
  type SettingsWorkspace,
} from './settings-dialogs.ts'
import './window.css'

interface OpenedSettings {
  readonly section: SettingsSection
  readonly data: SettingsWorkspace | null
  readonly browserTarget: BrowserTarget | undefined
}

const useAppearanceDialog = lateCode(() => import('../appearance/dialog/appearance-dialog.tsx'))

const platform = pageBridge.appInfo?.platform

/** Elsewhere the system draws its own frame, and a strip would only deaden the controls under it. */
const isFrameless = platform === 'darwin' || platform === 'win32'

export function DesktopWindowShell({ dialogs = {}, children }: { dialogs?: SettingsDialogs; children: ReactNode }) {
  const { settings } = useAppearance()
  const [opened, setOpened] = useState<OpenedSettings | null>(null)
  const close = () => setOpened(null)

  // What was opened belongs to the session that opened it.
  useMountEffect(() => pageBridge.onSession?.(close))
  // Whoever comes by a link or a notification wants to see its conversation.
  useMountEffect(() => pageBridge.onNavigation?.(close))
  useMountEffect(calmMotion)

  const openSettings = useCallback<OpenSettings>(
    (section, data = null, browserTarget) => setOpened({ section, data, browserTarget }),
    [],
  )

  return (
    <SettingsDialogContext value={openSettings}>
      <div
        className="desktop-window"
        data-translucent={settings.translucent}
        data-platform={platform}
        data-window-drag="native"
      >
        {isFrameless && <div className="desktop-drag-area desktop-drag" aria-hidden />}
        {children}
      </div>
      <ErrorBoundary
        resetKey={opened}
        className="absolute inset-x-0 top-24 z-50 mx-auto w-96 rounded-xl border border-line bg-surface"
        onClose={close}
      >
        <OpenedDialog dialogs={dialogs} opened={opened} close={close} />
      </ErrorBoundary>
    </SettingsDialogContext>
  )
}

function OpenedDialog({
  dialogs: { devices: DevicesDialog, subscriptions: SubscriptionsDialog },
  opened,
  close,
}: {
  dialogs: SettingsDialogs
  opened: OpenedSettings | null
  close: () => void
}) {
  const isAppearanceOpen = opened?.section === 'appearance'
  const appearance = useAppearanceDialog(isAppearanceOpen)
  const data = opened?.data?.disposed === false ? opened.data : null
  if (data && opened?.section === 'devices' && DevicesDialog) {
    return (
      <Suspense>
        <DevicesDialog data={data} browserTarget={opened.browserTarget} onClose={close} />
      </Suspense>
    )
  }
  if (data && opened?.section === 'subscriptions' && SubscriptionsDialog) {
    return (
      <Suspense>
        <SubscriptionsDialog data={data} onClose={close} />
      </Suspense>
    )
  }
  return appearance && <appearance.AppearanceDialog open={isAppearanceOpen} onOpenChange={(open) => !open && close()} />
}
