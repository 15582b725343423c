import { afterEach, expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import type { UpdateStatus } from '#bridge/records.ts'

const core = vi.hoisted(() => {
  const core = {
    status: { state: 'idle', currentVersion: '1.0' } as UpdateStatus,
    push: (_status: UpdateStatus): void => undefined,
    install: (): Promise<UpdateStatus> => Promise.reject(new Error('No disk')),
    show: (_isVisible: boolean): void => undefined,
  }
  globalThis.quillmar = {
    appUpdateStatus: async () => core.status,
    appUpdateInstall: () => core.install(),
    onAppUpdate: (listener: typeof core.push) => {
      core.push = listener
      return () => undefined
    },
    onWindowVisibility: (listener: typeof core.show) => {
      core.show = listener
      return () => undefined
    },
  } as unknown as typeof globalThis.quillmar
  return core
})

const { render } = await import('#ui/base/kit/testing/render.tsx')
const { SettingsDialogContext } = await import('#ui/base/shell/settings-dialogs.ts')
const { UpdateButton } = await import('./update-button.tsx')
const { WelcomeScreen } = await import('./welcome-screen.tsx')

const ready: UpdateStatus = { state: 'ready', currentVersion: '1.0', availableVersion: '1.1' }
const button = (name: string | RegExp) => page.getByRole('button', { name })

afterEach(() => {
  core.status = { state: 'idle', currentVersion: '1.0' }
})

test('a restart that failed says whether the draft or the update is to blame', async () => {
  let canSave = false
  render(<UpdateButton beforeRestart={() => (canSave ? Promise.resolve() : Promise.reject(new Error('Full')))} />)
  core.push({ ...ready, state: 'downloading' })
  await expect.element(page.getByRole('button')).not.toBeInTheDocument()
  core.push(ready)
  await userEvent.click(button(/^Restart to update/))
  await userEvent.click(button('Try again. Could not save your draft. Try restarting again.'))
  canSave = true
  await userEvent.click(button(/^Try again/))
  await expect.element(button('Try again. Could not update Quillmar. Try again.')).toBeVisible()
})

test('what the core pushes while it installs is newer than its answer', async () => {
  core.status = ready
  render(<UpdateButton beforeRestart={async () => undefined} />)
  core.install = async () => {
    core.push({ ...ready, state: 'error', message: 'The update is broken.' })
    return ready
  }
  await userEvent.click(button(/^Restart to update/))
  await expect.element(button('Try again. The update is broken.')).toBeVisible()
})

test('signing in goes on in the browser, and can be left', async () => {
  const log: string[] = []
  const note = (step: string) => async () => void log.push(step)
  const screen = (session: Parameters<typeof WelcomeScreen>[0]['session']) => (
    <SettingsDialogContext value={() => undefined}>
      <WelcomeScreen
        session={session}
        onSignIn={note('in')}
        onSignUp={note('up')}
        onCancel={() => Promise.reject(new Error('An update is being installed.'))}
        beforeRestart={note('saved')}
      />
    </SettingsDialogContext>
  )
  const { rerender } = render(screen({ state: 'error', message: 'Could not reach Quillmar.' }))
  await expect.element(page.getByRole('alert')).toHaveTextContent('Could not reach Quillmar.')
  await userEvent.click(button('Try again'))
  await userEvent.click(button('Create account'))
  expect(log).toEqual(['in', 'up'])
  rerender(screen({ state: 'signing_in' }))
  await expect.element(button('Waiting for your browser')).toHaveAttribute('aria-busy', 'true')
  await expect.element(button('Create account')).toBeDisabled()
  await userEvent.click(button('Cancel sign-in'))
  await expect.element(page.getByRole('alert')).toHaveTextContent('An update is being installed.')
})

test('the introduction plays only while the window shows it', async () => {
  const { container } = render(
    <SettingsDialogContext value={() => undefined}>
      <WelcomeScreen
        session={{ state: 'signed_out' }}
        onSignIn={async () => undefined}
        onCancel={async () => undefined}
        beforeRestart={async () => undefined}
      />
    </SettingsDialogContext>,
  )
  const isPaused = () => container.querySelector('video')?.paused
  expect(isPaused()).toBe(true)
  core.show(true)
  await expect.poll(isPaused).toBe(false)
  core.show(false)
  await expect.poll(isPaused).toBe(true)
  core.show(true)
  await userEvent.click(button('Pause introduction'))
  await expect.poll(isPaused).toBe(true)
  await userEvent.click(button('Play introduction'))
  await expect.poll(isPaused).toBe(false)
})
