import { expect, test } from 'vitest'
import type { AgentThreadsPage } from '#ui/state/api/clients/threads.ts'
import { createTestClock } from '#ui/state/delivery/test-clock.ts'
import type { AttentionItem } from '../attention.ts'
import { layoutCard } from './card-layout.ts'
import { createAgentMapLayout } from './layout.ts'
import { type MapThread, readyEntry } from './map-threads.ts'
import { buildThreadTree, flattenThreads } from './thread-tree.ts'
import { createThreadsLoader } from './threads-loader.ts'
import { firstView, fitView, zoomAt } from './view-transform.ts'

const thread = (id: string, parentId: string | null = null, changes: Partial<MapThread> = {}): MapThread => ({
  id,
  title: id,
  kind: 'conversation',
  state: 'done',
  parentId,
  updatedAt: null,
  ...changes,
})
const helper = { kind: 'subagent' }
const itemOf = (agentId: string, bucket = 'done') =>
  ({ agentId, name: agentId, bucket, reasons: [] }) as unknown as AttentionItem
const entryOf = (threads: MapThread[], more = false) => ({ status: 'ready', threads, mainId: null, more }) as const

test('threads hang below their parents, and helpers are dots of the row above', () => {
  const { rows, dots } = flattenThreads(
    buildThreadTree([
      thread('loop-1', 'loop-2'),
      thread('loop-2', 'loop-1'),
      thread('old', 'gone', { updatedAt: '1' }),
      thread('new', null, { updatedAt: '2' }),
      thread('busy', null, { state: 'working' }),
      thread('below', 'busy'),
      thread('helper', 'below', helper),
      thread('helper of the helper', 'helper', helper),
      thread('alone', null, helper),
    ]),
  )
  expect(rows.map(({ node, depth, dots: own }) => [node.thread.id, depth, own.length])).toEqual([
    ['busy', 0, 0],
    ['below', 1, 2],
    ['new', 0, 0],
    ['old', 0, 0],
    ['loop-1', 0, 0],
    ['loop-2', 0, 0],
  ])
  expect(dots.map((node) => node.thread.id)).toEqual(['alone'])
})

test.each([
  ['ten threads', entryOf(Array.from({ length: 10 }, (_, n) => thread(`t${n}`))), 8, ['2 more threads']],
  ['a long list', entryOf([thread('t')], true), 1, ['More threads not shown']],
  ['fifteen helpers', entryOf(Array.from({ length: 15 }, (_, n) => thread(`h${n}`, null, helper))), 12, ['+3']],
])('a card with %s', (_, entry, nodes, notes) => {
  const card = layoutCard(itemOf('a'), entry)
  // The first node is the agent.
  expect([card.nodes.length - 1, card.notes.map(({ text }) => text)]).toEqual([nodes, notes])
  for (const { x, y, w, h } of card.nodes) expect([x + w <= card.w, y + h <= card.h]).toEqual([true, true])
})

test('only a card that changed is laid out anew', () => {
  const layOut = createAgentMapLayout()
  const items = [itemOf('a'), itemOf('b'), itemOf('c', 'working')]
  const before = layOut(items, {}, 2)
  const after = layOut([...items], { b: entryOf([thread('t')]) }, 2)
  const kept = after.clusters.map(({ card }) => before.clusters.some((old) => old.card === card))
  expect([after.clusters.map(({ card }) => card.agentId), kept]).toEqual([
    ['c', 'a', 'b'],
    [true, true, false],
  ])
})

test('the point under the pointer stays where it is', () => {
  const fit = fitView({ width: 1000, height: 800 }, { width: 4000, height: 4000 })
  const point = { x: 300, y: 200 }
  const next = zoomAt(fit, 2, point, fit)
  expect((point.x - next.x) / next.k).toBeCloseTo((point.x - fit.x) / fit.k)
  expect(zoomAt(fit, 0.0001, point, fit).k).toBe(0.05)
})

const settled = () => new Promise((done) => setTimeout(done))

test('what failed, what goes on and whoever has news is read again', async () => {
  const clock = createTestClock()
  const reads: string[] = []
  const broken = new Set(['broken'])
  let [running, most] = [0, 0]
  async function read(agentId: string) {
    reads.push(agentId)
    most = Math.max(most, ++running)
    await settled()
    running--
    if (broken.has(agentId)) throw new Error('no')
    const group = agentId === 'busy' ? 'working' : 'done'
    return { threads: [{ id: 't', group }], main_thread_id: null, next_cursor: null } as unknown as AgentThreadsPage
  }
  const loader = createThreadsLoader(read, clock, () => true)
  const wanted = new Map(['busy', 'broken', 'done', 'news', 'e', 'f'].map((id) => [id, '1']))
  const round = async () => {
    for (let turn = 0; turn < 8; turn++) await settled()
    clock.advance(200)
    return reads.splice(0)
  }
  const stop = loader.start(() => wanted)
  expect(await round()).toHaveLength(6)
  expect([most, loader.getSnapshot().broken?.status]).toEqual([4, 'failed'])

  wanted.set('news', '2')
  broken.delete('broken')
  broken.add('busy')
  clock.advance(30_000)
  expect((await round()).toSorted()).toEqual(['broken', 'busy', 'news'])
  // What was read before still says something.
  expect(loader.getSnapshot()).toMatchObject({ broken: { status: 'ready' }, busy: { status: 'ready' } })
  stop()
  clock.advance(60_000)
  expect(await round()).toEqual([])
})

test('archived threads and the main conversation are not drawn', () => {
  const threads = [{ id: 'm' }, { id: 'x', archived: true }, { id: 'y', is_main: true }, { id: 'z', title: ' ' }]
  const page = { threads, main_thread_id: 'm', next_cursor: 'c' } as unknown as AgentThreadsPage
  expect(readyEntry(page)).toMatchObject({
    threads: [{ id: 'z', title: 'Untitled thread', state: 'done' }],
    more: true,
  })
})

test('a large map opens on what is urgent, a small one whole', () => {
  const screen = { width: 1000, height: 800 }
  const urgent = { width: 1000, height: 400 }
  const [large, small] = [9000, 2000].map((side) => ({ width: side, height: side }))
  expect(firstView(screen, large!, urgent)).toEqual(fitView(screen, urgent))
  expect(firstView(screen, large!, null)).toEqual(fitView(screen, large!))
  expect(firstView(screen, small!, urgent)).toEqual(fitView(screen, small!))
})
