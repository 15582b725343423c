import { expect, test } from 'vitest'
import { buildCommandMenu, type CommandMenuInputs } from './commands.ts'
import { filterCommandGroups, scoreCommand } from './matching.ts'

test.each([
  ['', 0],
  ['side', 1],
  ['SHOW', 0],
  ['nav', 1],
  ['bar', 2],
  ['show agents', 0],
  ['show me', null],
])('"%s" finds "Show sidebar" with score %s', (query, score) => {
  expect(scoreCommand(query, { id: 'x', label: 'Show sidebar', keywords: ['navigation', 'agents'] })).toBe(score)
})

test('the best matches lead their group, and groups keep their order', () => {
  const items = (...labels: string[]) => labels.map((label) => ({ id: label, label }))
  const groups = [
    { id: 'a', label: 'A', items: items('Old inbox', 'Preinboxed', 'Inbox', 'Inbox two') },
    { id: 'b', label: 'B', items: items('Nothing') },
    { id: 'c', label: 'C', items: items('Inbox') },
  ]
  expect(filterCommandGroups(groups, 'inbox').map((group) => [group.id, ...group.items.map(({ id }) => id)])).toEqual([
    ['a', 'Inbox', 'Inbox two', 'Old inbox', 'Preinboxed'],
    ['c', 'Inbox'],
  ])
})

function open(changes: Partial<CommandMenuInputs>) {
  const log: string[] = []
  const { groups, runner } = buildCommandMenu(
    {
      agents: [
        { id: 'a1', name: 'Juniper' },
        { id: 'a2', name: 'Ledger' },
      ],
      selectedAgent: { id: 'a1', name: 'Juniper' },
      conversationId: 'main',
      threads: [
        { id: 'main', title: 'Main', is_main: true },
        { id: 't1', title: 'One' },
        { id: 't2', title: 'Two', kind: 'subagent' },
      ],
      isSidebarCollapsed: false,
      platform: 'linux',
      commands: {
        openAgent: (id) => log.push(`agent ${id}`),
        openThread: (id) => log.push(`thread ${id}`),
        toggleSidebar: () => log.push('sidebar'),
        openSettings: () => log.push('settings'),
      },
      ...changes,
    },
    () => null,
  )
  return { ids: Object.fromEntries(groups.map(({ id, items }) => [id, items.map((item) => item.id)])), runner, log }
}

test('only what can be done from here is offered', () => {
  const atMain = open({})
  expect(atMain.ids).toEqual({
    agents: ['agent:a1', 'agent:a2'],
    threads: ['thread:t1', 'thread:t2'],
    actions: ['toggle-sidebar', 'settings'],
  })
  for (const id of ['agent:a2', 'thread:t2', 'settings']) atMain.runner.get(id)?.()
  expect(atMain.log).toEqual(['agent a2', 'thread t2', 'settings'])

  expect(open({ conversationId: 't1' }).ids.threads).toEqual(['thread:main', 'thread:t2'])
  expect(open({ selectedAgent: null }).ids.threads).toBeUndefined()

  const ignore = () => undefined
  const commands = { openThread: ignore, toggleSidebar: ignore, openSettings: ignore, showSideView: ignore }
  expect(open({ commands, isSidePanelOpen: true }).ids['side-panel']).not.toContain('side:close')
  expect(
    open({ commands: { ...commands, closeSidePanel: ignore }, isSidePanelOpen: true }).ids['side-panel']?.at(-1),
  ).toBe('side:close')
})
