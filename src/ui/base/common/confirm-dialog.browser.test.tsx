import { expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { Button } from '../kit/button.tsx'
import { render } from '../kit/testing/render.tsx'
import { ConfirmDialog } from './confirm-dialog.tsx'

test('it stays open while the action runs and when it fails, and runs it once at a time', async () => {
  const runs: PromiseWithResolvers<void>[] = []
  const onConfirm = vi.fn(() => {
    runs.push(Promise.withResolvers())
    return runs.at(-1)!.promise
  })
  render(
    <ConfirmDialog
      title="Delete Juniper?"
      confirmLabel="Delete"
      pendingLabel="Deleting…"
      tone="danger"
      onConfirm={onConfirm}
      trigger={<Button>Open</Button>}
    />,
  )
  await page.getByRole('button', { name: 'Open' }).click()
  await expect.element(page.getByRole('button', { name: 'Cancel' })).toHaveFocus()
  await page.getByRole('button', { name: 'Delete' }).click()

  const pending = page.getByRole('button', { name: 'Deleting…' })
  await expect.element(pending).toHaveAttribute('aria-busy', 'true')
  await userEvent.keyboard('{Enter}{Escape}')
  await expect.element(pending).toHaveFocus()
  expect(onConfirm).toHaveBeenCalledTimes(1)

  runs[0]!.reject(new Error(''))
  await expect.element(page.getByRole('alert')).toHaveTextContent('Something went wrong. Try again.')
  await page.getByRole('button', { name: 'Delete' }).click()
  runs[1]!.resolve()
  await expect.element(page.getByRole('alertdialog')).not.toBeInTheDocument()
})

test('a failure is forgotten before the dialog asks about something else', async () => {
  const ask = (name: string, open: boolean) => (
    <ConfirmDialog
      title={`Delete ${name}?`}
      confirmLabel="Delete"
      onConfirm={() => Promise.reject(new Error('No network'))}
      open={open}
    />
  )
  const { rerender } = render(ask('Juniper', true))
  await page.getByRole('button', { name: 'Delete' }).click()
  await expect.element(page.getByRole('alert')).toHaveTextContent('No network')
  rerender(ask('Juniper', false))
  await expect.element(page.getByRole('alertdialog')).not.toBeInTheDocument()
  rerender(ask('Saffron', true))
  await expect.element(page.getByRole('alertdialog', { name: 'Delete Saffron?' })).toBeVisible()
  await expect.element(page.getByRole('alert')).not.toBeInTheDocument()
})
