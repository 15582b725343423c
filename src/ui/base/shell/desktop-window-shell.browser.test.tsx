import { createRoot } from 'react-dom/client'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import type { DesktopBridge } from '#bridge/operations.ts'
import '../../styles.css'

let changeSession: () => void

const bridge = {
  appInfo: { name: 'Quillmar', channel: 'dev', platform: 'linux' },
  setWindowTheme: async () => {},
  onSession: (listener) => {
    changeSession = listener as () => void
    return () => {}
  },
} satisfies Partial<DesktopBridge>
globalThis.quillmar = bridge as unknown as DesktopBridge

// The page's bridge is there before its code runs.
const { DesktopWindowShell } = await import('./desktop-window-shell.tsx')
const { useOpenSettings } = await import('./settings-dialogs.ts')

const data = { disposed: false }

function Screen() {
  const openAppearance = useOpenSettings()
  const openDevices = useOpenSettings('devices', data)
  const openClosedDevices = useOpenSettings('devices', { disposed: true })
  return (
    <div style={{ paddingTop: 80 }}>
      <button onClick={openAppearance}>Open appearance</button>
      <button onClick={openDevices}>Open devices</button>
      <button onClick={openClosedDevices}>Open closed devices</button>
    </div>
  )
}

const DevicesDialog = ({ onClose }: { onClose(): void }) => (
  <div role="dialog" aria-label="Devices">
    <button onClick={onClose}>Close</button>
  </div>
)

let unmount: () => void
beforeEach(() => {
  const container = document.body.appendChild(document.createElement('div'))
  const root = createRoot(container)
  root.render(
    <DesktopWindowShell dialogs={{ devices: DevicesDialog }}>
      <Screen />
    </DesktopWindowShell>,
  )
  unmount = () => {
    root.unmount()
    container.remove()
  }
})
afterEach(() => unmount())

test('settings belong to the session that opened them', async () => {
  const devices = page.getByRole('dialog', { name: 'Devices' })
  await userEvent.click(page.getByText('Open closed devices'))
  await expect.element(page.getByRole('dialog')).not.toBeInTheDocument()
  await userEvent.click(page.getByText('Open devices'))
  await expect.element(devices).toBeVisible()
  changeSession()
  await expect.element(devices).not.toBeInTheDocument()
  await userEvent.click(page.getByText('Open appearance'))
  await expect.element(page.getByRole('dialog', { name: 'Appearance' })).toBeVisible()
})
