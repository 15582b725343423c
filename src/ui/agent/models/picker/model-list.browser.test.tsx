import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from '#ui/base/kit/testing/render.tsx'
import { ModelList } from './model-list.tsx'

test('the keyboard goes back to the chosen model once there is nothing to search for', async () => {
  const rows = ['Haiku', 'Sonnet'].map((label) => ({
    key: label,
    label,
    maker: 'anthropic',
    disabled: false,
    included: false,
  }))
  render(<ModelList rows={rows} selectedKey="Sonnet" pendingKey={null} disabled={false} onPick={() => undefined} />)
  const chosen = page.getByRole('button', { name: 'Sonnet' })
  for (const key of ['{Backspace}', '{Escape}']) {
    await expect.element(chosen).toHaveFocus()
    await userEvent.keyboard('k')
    await expect.element(chosen).not.toBeInTheDocument()
    await userEvent.keyboard(key)
  }
  await expect.element(chosen).toHaveFocus()
})
