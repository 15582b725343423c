import { expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import type { NativeConversation } from '#shared/local-agents/records.ts'
import { render } from '#ui/base/kit/testing/render.tsx'
import { NativeConversationsDialog } from './native-conversations-dialog.tsx'

const rex = { id: 'a', name: 'Where is Rex?', folder: '/home/ada/dogs' }

test('it stays open with the choice until a conversation has opened, and reads anew each time', async () => {
  const reads: PromiseWithResolvers<readonly NativeConversation[]>[] = []
  const discover = () => {
    reads.push(Promise.withResolvers())
    return reads.at(-1)!.promise
  }
  const uses: PromiseWithResolvers<void>[] = []
  const open = vi.fn(() => {
    uses.push(Promise.withResolvers())
    return uses.at(-1)!.promise
  })
  render(<NativeConversationsDialog onOpened={() => undefined} discover={discover} open={open} />)
  const trigger = page.getByRole('button', { name: 'Native conversations' })
  await trigger.click()
  await expect.element(page.getByRole('status')).toHaveTextContent('Finding conversations…')
  await userEvent.keyboard('{Escape}')
  await trigger.click()
  reads[1]!.resolve([rex])
  reads[0]!.resolve([])

  const adopt = page.getByRole('button', { name: 'Open conversation' })
  await expect.element(adopt).toBeDisabled()
  await page.getByRole('combobox', { name: 'Native conversation' }).click()
  await page.getByRole('option', { name: /Where is Rex\?.*~\/dogs/ }).click()
  await adopt.click()
  await userEvent.keyboard('{Escape}')
  uses[0]!.reject(new Error('Close it first'))
  await expect.element(page.getByRole('alert')).toHaveTextContent('Close it first')
  await page.getByRole('button', { name: 'Copy history' }).click()
  uses[1]!.resolve()
  await expect.element(page.getByRole('dialog')).not.toBeInTheDocument()
  expect(open.mock.calls).toEqual([
    ['adoptNative', 'a'],
    ['importNative', 'a'],
  ])
})
