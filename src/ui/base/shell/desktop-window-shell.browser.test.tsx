import { createRoot } from 'react-dom/client'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import type { DesktopBridge } from '#bridge/operations.ts'
import type { WindowMaterialState } from '#bridge/records.ts'
import '../../styles.css'

const dragged = vi.fn()
const material = Promise.withResolvers<WindowMaterialState>()
let pushMaterial: ((state: WindowMaterialState) => void) | null = null
let changeSession: () => void

const bridge = {
  appInfo: { name: 'Quillmar', channel: 'dev', platform: 'darwin', windowDrag: 'manual' },
  windowDrag: async (...step) => void dragged(...step),
  setWindowTheme: async () => {},
  windowMaterial: () => material.promise,
  onWindowMaterial: (listener) => {
    pushMaterial = listener
    return () => void (pushMaterial = null)
  },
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
      <div className="desktop-drag" data-testid="title">
        Title <button>Back</button>
      </div>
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
beforeEach(async () => {
  dragged.mockClear()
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
  await vi.waitFor(() => expect(pushMaterial).not.toBeNull())
})
afterEach(() => unmount())

const pointer = (type: string, target: Element, init: PointerEventInit = {}) =>
  target.dispatchEvent(
    new PointerEvent(type, { bubbles: true, pointerId: 1, buttons: 1, screenX: 10, screenY: 20, ...init }),
  )
const phases = () => dragged.mock.calls.map(([phase]) => phase)

test('a press on free space moves the window until it is let go', async () => {
  const title = page.getByTestId('title').element()
  await userEvent.click(title, { position: { x: 400, y: 5 } })
  expect(dragged.mock.calls).toEqual([
    ['start', { x: expect.any(Number), y: expect.any(Number) }],
    ['move', { x: expect.any(Number), y: expect.any(Number) }],
    ['end'],
  ])
  await userEvent.dblClick(title, { position: { x: 400, y: 5 } })
  expect(phases().at(-1)).toBe('double-click')
})

test('presses on controls, other buttons and other pointers move nothing', async () => {
  await userEvent.click(page.getByText('Back'))
  await userEvent.click(page.getByTestId('title'), { button: 'right', position: { x: 400, y: 5 } })
  pointer('pointermove', page.getByTestId('title').element())
  expect(dragged).not.toHaveBeenCalled()
})

test('a drag ends with the window frame, and when the button was let go unseen', async () => {
  const title = page.getByTestId('title').element()
  // No real pointer stands behind these events, so there is none to capture.
  title.setPointerCapture = () => {}
  pointer('pointerdown', title)
  pointer('pointermove', title)
  pointer('pointermove', title, { pointerId: 2 })
  pointer('pointermove', title, { buttons: 0 })
  expect(dragged.mock.calls).toEqual([['start', { x: 10, y: 20 }], ['move'], ['end']])
  pointer('pointerdown', title)
  unmount()
  expect(phases()).toEqual(['start', 'move', 'end', 'start', 'end'])
})

test('a pushed window material outweighs the answer asked for earlier', async () => {
  const frame = document.querySelector<HTMLElement>('.desktop-window')!
  expect(frame.dataset).toMatchObject({ material: 'opaque', platform: 'darwin', windowDrag: 'manual' })
  pushMaterial!({ material: 'glass', dark: false })
  material.resolve({ material: 'opaque', dark: false })
  await expect.poll(() => frame.dataset.material).toBe('glass')
  expect(getComputedStyle(document.documentElement).backgroundColor).toBe('rgba(0, 0, 0, 0)')
})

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
