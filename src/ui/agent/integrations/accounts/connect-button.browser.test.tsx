import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from '#ui/base/kit/testing/render.tsx'
import { ConnectButton } from './connect-button.tsx'

test('a double click shows who could use the account, and does not hide it again', async () => {
  render(
    <ConnectButton
      name="Gmail"
      toolkit="gmail"
      agentName="Ledger"
      as="personal"
      isPrivateAgent={false}
      isBusy={false}
      isDisabled={false}
      onConnect={() => undefined}
    />,
  )
  const connect = page.getByRole('button', { name: 'Connect Gmail to Ledger' })
  const menu = page.getByRole('menu')
  for (let time = 0; time < 2; time++) {
    await connect.dblClick({ delay: 100 })
    await expect.element(menu).toHaveAttribute('data-open')
    await userEvent.keyboard('{Escape}')
    await expect.element(menu).not.toBeInTheDocument()
  }
})
