import { expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import type { EgressRouteRequest, EgressRouteState } from '#bridge/agent-browsers.ts'
import type { DesktopBridge } from '#bridge/operations.ts'
import { TavApiError } from '#shared/api-error.ts'
import { render } from '#ui/base/kit/testing/render.tsx'
import type { AgentComputer } from '#ui/state/api/agent-computer-records.ts'

type Report = EgressRouteRequest & EgressRouteState

let report: (state: Report) => void
const browserEgress = {
  status: vi.fn(async (): Promise<EgressRouteState | null> => null),
  set: vi.fn(async (_: EgressRouteRequest, enabled: boolean): Promise<EgressRouteState> => ({
    enabled,
    connected: true,
  })),
  subscribe(listener: (state: Report) => void) {
    report = listener
    return () => undefined
  },
}
globalThis.quillmar = { browserEgress } as unknown as DesktopBridge
const { BrowserNetworkSection } = await import('./browser-network-section.tsx')

const request = { organizationId: 'org_tern', agentId: 'agent_juniper', generation: 1 }
const ready: AgentComputer = {
  ...{ state: 'ready', can_start: true, can_control: true, processes: [] },
  browser_egress: { enabled: false, connected: false },
}
const show = (read: () => AgentComputer) =>
  render(
    <div style={{ width: 420, padding: 20 }}>
      <BrowserNetworkSection target={{ name: 'Juniper', request }} api={{ computer: async () => read() }} />
    </div>,
  )

test('the switch shows what is, also when a change fails or comes from elsewhere', async () => {
  show(() => ready)
  const preference = page.getByRole('switch', { name: 'Prefer desktop IP' })
  await expect.element(preference).not.toBeChecked()
  await preference.click()
  await expect.element(page.getByText('Using a connected desktop’s IP.')).toBeVisible()
  expect(browserEgress.set).toHaveBeenCalledWith(request, true)

  report({ ...request, agentId: 'agent_other', enabled: false, connected: false })
  report({ ...request, enabled: true, connected: false })
  await expect.element(page.getByText(/^Using the sandbox IP. Switches automatically/)).toBeVisible()
  report({ ...request, enabled: false, connected: false })
  browserEgress.set.mockRejectedValueOnce(new Error('Sign-in changed'))
  await preference.click()
  await expect.element(page.getByText('The routing preference could not be changed. Try again.')).toBeVisible()
  await expect.element(preference).not.toBeChecked()
})

test.each<[string, () => AgentComputer]>([
  ['Start this agent’s computer to change its browser network.', () => ({ ...ready, state: 'not_started' })],
  [
    'Browser network settings are unavailable.',
    () => {
      throw new TavApiError('Gone', { status: 404, errors: {}, body: null })
    },
  ],
])('without a switch it says why: %s', async (text, read) => {
  show(read)
  await expect.element(page.getByRole('status')).toHaveTextContent(text)
})
