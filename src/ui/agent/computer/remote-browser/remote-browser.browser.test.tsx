import { expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import { render } from '#ui/base/kit/testing/render.tsx'
import { RemoteBrowser, type RemoteBrowserProps } from './remote-browser.tsx'

test('a lost browser says whether a new connection is on its way, and why there is none', async () => {
  const onReconnect = vi.fn()
  const view = (change: Partial<RemoteBrowserProps>) => (
    <div style={{ display: 'flex', width: 600, height: 400 }}>
      <RemoteBrowser
        connection={{ state: 'ready', url: 'wss://localhost/no-browser' }}
        active
        connecting={false}
        connectionError={null}
        onReconnect={onReconnect}
        onLegacyRelay={() => undefined}
        registerControl={() => () => undefined}
        onNewTab={() => undefined}
        onCloseTab={() => undefined}
        rememberedTarget={{ current: null }}
        expansion={{ expanded: false, toggle: () => undefined }}
        pins={{ ids: [], set: () => undefined }}
        onOpenDesktop={() => undefined}
        renderHome={() => null}
        {...change}
      />
    </div>
  )
  const { rerender } = render(view({}))
  await page.getByRole('button', { name: 'Reconnect' }).click()
  expect(onReconnect).toHaveBeenCalledOnce()

  // Nobody listens there.
  const connection = { state: 'ready', url: 'ws://localhost:1/vnc' } as const
  rerender(view({ connection }))
  await expect
    .element(page.getByText('Could not connect to the remote browser. Reconnect or open Full desktop.'))
    .toBeVisible()
  rerender(view({ connection, connecting: true }))
  await expect.element(page.getByRole('button', { name: 'Connecting…' })).toHaveAttribute('aria-busy', 'true')
  rerender(view({ connection, connectionError: 'No machine is free.' }))
  await expect.element(page.getByText('No machine is free.')).toBeVisible()
})
