import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from '#ui/base/kit/testing/render.tsx'
import type { ThreadRecord } from './open-rows.ts'
import { ThreadsMenu } from './threads-menu.tsx'

const thread: ThreadRecord = { id: 't1', title: 'Phone tests', state: 'working', active: true, attention: null }

const menu = (rows: readonly ThreadRecord[]) => (
  <ThreadsMenu rows={rows} onOpen={() => undefined} onOpenAll={() => undefined} />
)

test('the list of threads that closed with its last one stays closed when the next one begins', async () => {
  const { rerender } = render(menu([thread]))
  await userEvent.click(page.getByRole('button', { name: '1 thread running' }))
  await expect.element(page.getByRole('navigation', { name: 'Threads' })).toBeVisible()
  rerender(menu([]))
  rerender(menu([thread]))
  await expect.element(page.getByRole('button', { name: '1 thread running' })).toBeVisible()
  expect(page.getByRole('navigation', { name: 'Threads' }).elements()).toEqual([])
})
