import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from '#ui/base/kit/testing/render.tsx'
import { SettingsDialogContext } from '#ui/base/shell/settings-dialogs.ts'
import { emptyWorkspace } from '#ui/state/controller/snapshot.ts'
import { type WorkspaceAccess, WorkspaceProvider } from '#ui/state/workspace-context.ts'
import { AccountMenu } from './account-menu.tsx'

test('whoever is refused the workspace can sign out, and is told when that failed behind a closed menu', async () => {
  const snapshot = { ...emptyWorkspace, error: 'You have no access.' }
  const signOut = Promise.withResolvers<void>()
  const workspace = {
    getShellSnapshot: () => snapshot,
    subscribeShell: () => () => undefined,
    signOut: () => signOut.promise,
  }
  render(
    <SettingsDialogContext value={() => undefined}>
      <WorkspaceProvider value={{ workspace } as unknown as WorkspaceAccess}>
        <AccountMenu />
      </WorkspaceProvider>
    </SettingsDialogContext>,
  )
  const openMenu = () => userEvent.click(page.getByRole('button', { name: 'Your account' }))
  await openMenu()
  await userEvent.click(page.getByRole('menuitem', { name: 'Sign out' }))
  await userEvent.keyboard('{Escape}')
  await expect.element(page.getByRole('menu')).not.toBeInTheDocument()
  signOut.reject(new Error('Busy'))
  await openMenu()
  await expect.element(page.getByText(/Try signing out again/)).toBeVisible()
})
