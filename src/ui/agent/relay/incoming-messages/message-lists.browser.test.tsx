import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import { render } from '#ui/base/kit/testing/render.tsx'
import type { ThreadDeliveryPolicy } from '#ui/state/api/device-records.ts'
import { HeldMessages } from './message-lists.tsx'

test('Approve says which of the held messages it approves', async () => {
  const held = [
    { id: '1', sender: 'ines/claude', text: 'Push the branch.' },
    { id: '2', sender: 'kiel/codex', text: 'Which margins?' },
  ]
  const nothing = () => {}
  render(
    <HeldMessages
      policy={{ held } as unknown as ThreadDeliveryPolicy}
      isUnsaved={false}
      isBusy={false}
      disabled={false}
      onDecide={nothing}
      onLoadMore={nothing}
    />,
  )
  const approve = page.getByRole('button', { name: 'Approve message' })
  await expect.element(approve.nth(1)).toHaveAccessibleDescription('From kiel/codex Which margins?')
})
