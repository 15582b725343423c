import { beforeAll, expect, test } from 'vitest'
import { type Locator, page, userEvent } from 'vitest/browser'
import { pause } from '#shared/clock.ts'
import { loadLateCode } from '#ui/base/common/late-code.ts'
import { render } from '#ui/base/kit/testing/render.tsx'
import { AgentRoster } from './agent-roster.tsx'
import { agentOf, openRoster } from './testing/roster-service.ts'

beforeAll(loadLateCode, 60_000)

async function showRoster(names: readonly string[], search = '') {
  const { service, api, data } = await openRoster(names.map((name) => agentOf(name)))
  const opened: string[] = []
  const actions = {
    async rename(id: string, name: string, version: number) {
      const call = { organizationId: 'org_1', agentId: id, name, expectedVersion: version }
      await api.agents.rename(call).finally(() => data.agents.utils.refetch())
    },
    copyLink: () => Promise.reject(new Error('No clipboard')),
    remove: () => Promise.reject(new Error('This agent changed. Try again.')),
  }
  const content = (text: string) => (
    <div style={{ width: 272, height: 700, overflow: 'auto' }}>
      <AgentRoster data={data} subagents={{}} search={text} onSelect={(id) => opened.push(id)} actions={actions} />
    </div>
  )
  const { container, rerender } = render(content(search))
  const shown = () => [...container.querySelectorAll<HTMLElement>('li button')].map((row) => row.title)
  await expect.poll(shown).not.toEqual([])
  return { service, data, opened, container, shown, search: (text: string) => rerender(content(text)) }
}

const row = (name: string) => page.getByRole('button', { name, exact: true })
/** With the moves in between, as a hand makes them. */
const drag = (from: Locator, to: Locator) => userEvent.dragAndDrop(from, to, { steps: 8 })
const menuItem = (name: string) => page.getByRole('menuitem', { name })

test('a dropped row takes its new place, and opens nothing', async () => {
  const { service, opened, shown } = await showRoster(['A', 'B', 'C', 'D'])
  await drag(row('A'), row('C'))
  expect(shown()).toEqual(['B', 'C', 'A', 'D'])
  await expect.poll(() => service.log).toEqual(['PATCH agent_a {"after_id":"agent_c"}'])
  expect(opened).toEqual([])
  await userEvent.click(row('A'))
  expect(opened).toEqual(['agent_a'])
})

test('quick moves keep their order while the service is slow', async () => {
  const { service, shown } = await showRoster(['A', 'B', 'C', 'D'])
  const moved = Promise.withResolvers<void>()
  service.delay = () => moved.promise.then(() => pause(100))
  await drag(row('A'), row('D'))
  await drag(row('B'), row('D'))
  moved.resolve()
  const order = ['C', 'D', 'B', 'A']
  expect(shown()).toEqual(order)
  const seen = new Set<string>()
  while (service.names().join() !== order.join()) {
    seen.add(shown().join())
    await new Promise(requestAnimationFrame)
  }
  await expect.poll(() => service.log.length).toBe(2)
  expect([...seen]).toEqual([order.join()])
  expect(shown()).toEqual(order)
})

test('the keyboard alone moves agents, and opens them', async () => {
  const { service, opened, shown } = await showRoster(['A', 'B', 'C'])
  await userEvent.keyboard('{Tab}[Space]')
  await expect.element(page.getByText('A picked up, over position 1 of 3.')).toBeInTheDocument()
  await userEvent.keyboard('{ArrowDown}')
  await expect.element(page.getByText('A picked up, over position 2 of 3.')).toBeInTheDocument()
  await userEvent.keyboard('[Space]')
  await expect.poll(shown).toEqual(['B', 'A', 'C'])
  await expect.element(row('A')).toHaveFocus()

  // Whoever leaves the row leaves the move.
  await userEvent.keyboard('[Space]')
  await expect.element(page.getByText('A picked up, over position 2 of 3.')).toBeInTheDocument()
  await userEvent.keyboard('{Tab}')
  await expect.element(page.getByText('A stays at position 2 of 3.')).toBeInTheDocument()
  expect(shown()).toEqual(['B', 'A', 'C'])
  expect(service.log).toHaveLength(1)
  await userEvent.keyboard('{Enter}')
  expect(opened).toEqual(['agent_c'])
})

test('the menu moves an agent and says where to', async () => {
  const { shown } = await showRoster(['A', 'B', 'C'])
  await userEvent.click(row('C'), { button: 'right' })
  await expect.element(menuItem('Move down')).toHaveAttribute('aria-disabled', 'true')
  await userEvent.click(menuItem('Move to top'))
  await expect.element(page.getByText('C moved to position 1 of 3.')).toBeInTheDocument()
  await expect.poll(shown).toEqual(['C', 'A', 'B'])
  await expect.element(row('C')).toHaveFocus()
})

test('a name is changed in its row; one that somebody else changed meanwhile is kept for another try', async () => {
  const { service, shown } = await showRoster(['A', 'B'])
  const field = page.getByRole('textbox', { name: 'Rename A' })
  const openField = async () => {
    await userEvent.keyboard('{Shift>}{F10}{/Shift}')
    await userEvent.click(menuItem('Rename'))
    await expect.element(field).toHaveFocus()
  }
  await userEvent.keyboard('{Tab}')
  await openField()
  await userEvent.keyboard('Never{Escape}')
  await expect.element(row('A')).toHaveFocus()
  await openField()
  await userEvent.keyboard(' A {Enter}')
  await expect.element(row('A')).toHaveFocus()
  expect(service.log).toEqual([])

  await openField()
  service.change('agent_a', { sharing_version: 2 })
  await userEvent.keyboard('Anna{Enter}')
  await expect.element(page.getByRole('alert')).toHaveTextContent('Someone else changed this agent. Try again.')
  await expect.element(field).toHaveValue('Anna')
  await userEvent.keyboard('{Enter}')
  await expect.element(row('Anna')).toHaveFocus()
  expect(shown()).toEqual(['Anna', 'B'])
})

test('a refused deletion says why, and the way back leads to the row', async () => {
  await showRoster(['A', 'B'])
  await userEvent.click(row('A'), { button: 'right' })
  await userEvent.click(menuItem('Delete…'))
  await userEvent.click(page.getByRole('button', { name: 'Delete agent' }))
  await expect.element(page.getByRole('alert')).toHaveTextContent('This agent changed. Try again.')
  await userEvent.keyboard('{Escape}')
  await expect.element(row('A')).toHaveFocus()
})

test('of 500 agents, only those near the view are drawn', async () => {
  const names = Array.from({ length: 500 }, (_, index) => `Agent ${index + 1}`)
  const { container, shown, search } = await showRoster(names)
  expect(shown().length).toBeLessThan(60)
  const view = container.querySelector('div')!
  view.scrollTop = view.scrollHeight
  await expect.element(row('Agent 500')).toBeVisible()
  expect(shown().length).toBeLessThan(60)
  search('499 agent')
  await expect.poll(shown).toEqual(['Agent 499'])
  search('nobody')
  await expect.element(page.getByText('No agents found.')).toBeVisible()
})
