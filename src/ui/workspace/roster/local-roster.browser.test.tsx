import { expect, onTestFinished, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import type { DesktopBridge } from '#bridge/operations.ts'
import { render } from '#ui/base/kit/testing/render.tsx'
import type { WorkspaceAccess } from '#ui/state/workspace-context.ts'

const agent = { id: 'a', name: 'Workbench', folder: '/tmp', runtime: { kind: 'codex' }, instructions: '' }
let isHostDown = true
async function request(method: string) {
  if (isHostDown) throw new Error('The disk is full')
  if (method === 'takeDamagedFile') return '/data/catalog.damaged'
  return method === 'roster' ? [agent] : []
}
globalThis.quillmar = { localAgents: { request }, browseLocalAgentFolder() {} } as unknown as DesktopBridge
const { WorkspaceProvider } = await import('#ui/state/workspace-context.ts')
const { LocalRosterFailure } = await import('./local-roster.tsx')
const { localAgents } = await import('../local-agent/local-agents.ts')
const { StartedLocalAgents } = await import('../local-agent/started-local-agents.tsx')

test('agents that cannot be read are explained, and come once their host is back', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  const workspace = { getShellSnapshot: () => ({ localAgentId: null }) }
  render(
    <WorkspaceProvider value={{ workspace } as unknown as WorkspaceAccess}>
      <StartedLocalAgents />
      <LocalRosterFailure />
    </WorkspaceProvider>,
  )
  const failure = page.getByRole('alert')
  await expect.element(failure).toHaveTextContent('The disk is full')
  await vi.advanceTimersByTimeAsync(5_000)
  await expect.element(failure).toHaveTextContent('The disk is full')
  isHostDown = false
  await vi.advanceTimersByTimeAsync(10_000)
  const notice = 'The file of your Local agents was damaged and is kept as /data/catalog.damaged; the list starts anew.'
  await expect.element(failure).toHaveTextContent(notice)
  expect(localAgents.getSnapshot()?.agents).toEqual([agent])
  await page.getByRole('button', { name: 'Dismiss' }).click()
  await expect.element(failure).not.toBeInTheDocument()
})
