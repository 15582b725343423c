import { createRoot } from 'react-dom/client'
import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import { createApiClient } from '../api/api-client.ts'
import { useLoadState, useRoster, useRow } from './use-collection.ts'
import { createWorkspaceCache } from './workspace-cache.ts'

test('screens follow the rows of a workspace', async () => {
  let answer: unknown
  const api = createApiClient({
    request: async () => ({
      status: answer ? 200 : 503,
      headers: { 'Content-Type': 'application/json' },
      body: new TextEncoder().encode(JSON.stringify(answer ?? { error: 'Starting' })),
    }),
  })
  const cache = createWorkspaceCache({ api, organizationId: 'org_1' })
  let renders = 0

  function Screen() {
    renders++
    const names = useRoster(cache).map((row) => `${row.agent.name}${row.activity ? '*' : ''}`)
    const widths = useRow(cache.panelWidths, 'desktop')
    return (
      <p>
        {useLoadState(cache.agents)}: {names.join(', ')} {widths?.browser}
      </p>
    )
  }

  const root = createRoot(document.body.appendChild(document.createElement('div')))
  root.render(<Screen />)
  await cache.hydrate()
  await expect.element(page.getByText('failed:')).toBeVisible()
  answer = { agents: ['a', 'b'].map((id) => ({ id, name: id, status: 'ready' })), pagination: {} }
  await cache.agents.utils.refetch()
  await cache.savePanelWidth('browser', 420)
  await cache.saveActivity({
    id: 'b',
    latestMessageId: null,
    readMessageId: null,
    notifiedMessageId: null,
    deliveredMessageId: null,
    knownMessageIds: [],
    knownNoticeIds: [],
  })
  await expect.element(page.getByText('ready: a, b* 420')).toBeVisible()
  const before = renders
  await cache.savePreferences(true)
  await cache.agents.utils.refetch()
  expect(renders).toBe(before)
  root.unmount()
  await cache.dispose()
})
