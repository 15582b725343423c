import { expect, test } from 'vitest'
import type { BrowserTarget } from '../remote-browser/client/snapshot.ts'
import { browserContextTab } from './browser-context.ts'
import { neighbourOf, orderTabs, type PaneTab, type RemotePart, remoteTabs, shownTabId } from './tab-list.ts'

const target = (targetId: string, url = `https://${targetId}.example/`, title = targetId): BrowserTarget => ({
  ...{ targetId, url, title },
  ...{ type: 'page', attached: false, canAccessOpener: false },
})
const live = (status: 'connecting' | 'ready' | 'disconnected', activeId: string | null, ...ids: string[]) => ({
  status,
  activeId,
  tabs: ids.map((id) => target(id)),
})
const nothing: RemotePart = { view: null, isDenied: false, cached: [], browser: null }
const cached = [
  { targetId: 'a', title: 'Berths' },
  { targetId: 'b', title: 'Fees' },
]
const shell: PaneTab = { id: 'terminal:1', title: 'Terminal', location: 'terminal' }

test.for([
  ['nothing is known', nothing, ['Remote browser']],
  ['an earlier visit is remembered', { ...nothing, cached }, ['Berths', 'Fees']],
  [
    'the browser tells its own',
    { ...nothing, cached, browser: live('connecting', null, 'b', 'c') },
    ['Berths', 'Fees', 'c'],
  ],
  ['the browser is there', { ...nothing, cached, browser: live('ready', 'c', 'c') }, ['c']],
  ['the browser has no tabs', { ...nothing, cached, browser: live('ready', null) }, ['New tab']],
  ['the whole desktop is shown', { ...nothing, view: 'desktop', cached }, ['Full desktop']],
  ['control is refused', { ...nothing, isDenied: true, cached }, ['Remote browser']],
] as const)('the tabs when %s', ([, part, titles]) => {
  expect(remoteTabs(part).map(({ title }) => title)).toEqual(titles)
})

test('tabs keep their places over a lost connection and a visit to the desktop', () => {
  const steps: [RemotePart, string[]][] = [
    [{ ...nothing, browser: live('ready', 'a', 'a', 'b') }, ['remote:a', 'terminal:1', 'remote:b']],
    [{ ...nothing, view: 'desktop' }, ['terminal:1', 'remote']],
    [{ ...nothing, browser: live('connecting', null) }, ['terminal:1', 'remote']],
    [{ ...nothing, browser: live('ready', 'a', 'b', 'c', 'a') }, ['remote:a', 'terminal:1', 'remote:b', 'remote:c']],
  ]
  let order: readonly string[] = ['remote:a', 'terminal:1']
  for (const [part, shown] of steps) {
    const tabs = [shell, ...remoteTabs(part)]
    order = orderTabs(order, tabs, part)
    expect(order.filter((id) => tabs.some((tab) => tab.id === id))).toEqual(shown)
    expect(orderTabs(order, tabs, part)).toBe(order)
  }
})

test('the selected tab follows the browser while the browser is selected', () => {
  const part = { ...nothing, browser: live('ready', 'b', 'a', 'b') }
  const tabs = [shell, ...remoteTabs(part)]
  expect(shownTabId('remote', tabs, part)).toBe('remote:b')
  expect(shownTabId('terminal:1', tabs, part)).toBe('terminal:1')
  expect(shownTabId('remote', tabs, { ...part, browser: live('ready', 'gone', 'a', 'b') })).toBe('remote:a')
  expect([neighbourOf(tabs, 'remote:a'), neighbourOf(tabs, 'remote:b'), neighbourOf([shell], shell.id)]).toEqual([
    'remote:b',
    'remote:a',
    null,
  ])
})

test.for([
  ['https://a.example/fees?key=secret#top', 'Fees', { title: 'Fees', url: 'https://a.example/fees' }],
  ['https://a.example/[x]|100%', 'Fees\n2026', { title: 'Fees 2026', url: 'https://a.example/%5Bx%5D%7C100%25' }],
  ['https://a~b.example/', 'Fees', { title: 'Fees' }],
  ['https://me:secret@a.example/', 'Fees', { title: 'Browser tab' }],
  ['https://a.example/', 'https://a.example/', { title: 'Browser tab', url: 'https://a.example/' }],
  ['about:blank', '', { title: 'New tab' }],
  ['https://a.example/', 'F'.repeat(200), { title: 'F'.repeat(120), url: 'https://a.example/' }],
] as const)('what the agent is told of %s', ([url, title, told]) => {
  expect(browserContextTab('remote', { url, title }, 'no id!')).toEqual({ location: 'remote', ...told })
})
