import { useState } from 'react'
import { expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import { render } from '#ui/base/kit/testing/render.tsx'
import { ConnectionRow } from './connection-row.tsx'

/** Accounts that leave the list once they are turned on. */
function Installed({ onToggle }: { onToggle: (name: string) => void }) {
  const [names, setNames] = useState(['Gmail', 'GitHub'])
  return (
    <ul>
      {names.map((name) => (
        <ConnectionRow
          key={name}
          connection={{
            id: name,
            toolkit: name.toLowerCase(),
            name,
            status: 'active',
            access: 'off',
            can_enable: true,
          }}
          agentName="Ledger"
          isPrivateAgent={false}
          isBusy={false}
          canManage
          isFollowed={false}
          onToggle={() => {
            onToggle(name)
            setNames(names.filter((other) => other !== name))
          }}
          onTry={undefined}
          manageAccount={null}
        />
      ))}
    </ul>
  )
}

test('a double click on a switch gives the agent one account, not the next one too', async () => {
  const onToggle = vi.fn<(name: string) => void>()
  render(<Installed onToggle={onToggle} />)
  await page.getByRole('switch', { name: 'Let Ledger use Gmail' }).dblClick({ delay: 50 })
  expect(onToggle.mock.calls).toEqual([['Gmail']])
  await page.getByRole('switch', { name: 'Let Ledger use GitHub' }).click()
  expect(onToggle).toHaveBeenCalledTimes(2)
})
