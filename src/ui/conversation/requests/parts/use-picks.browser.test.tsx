import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import { render } from '#ui/base/kit/testing/render.tsx'
import { usePicks } from './use-picks.ts'

type Props = Parameters<typeof usePicks>[0]

function Ticks(props: Props) {
  const { picks, pick } = usePicks(props, () => ['a', 'b'])
  return <button onClick={() => pick(['b'])}>{picks.join()}</button>
}

test('what stood unticked after the agent had changed its request is not ticked after a restart', async () => {
  const actions = { kept: new Map<string, unknown>() }
  const propsOf = (revision: number) => ({ interaction: { revision, payload: {} }, actions }) as unknown as Props
  const { rerender } = render(<Ticks key="before" {...propsOf(1)} />)
  await page.getByRole('button').click()
  rerender(<Ticks key="before" {...propsOf(2)} />)
  rerender(<Ticks key="after" {...propsOf(2)} />)
  await expect.element(page.getByRole('button', { name: 'b', exact: true })).toBeVisible()
})
