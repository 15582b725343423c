import type { MapThread } from './map-threads.ts'

export interface ThreadNode {
  readonly thread: MapThread
  readonly children: readonly ThreadNode[]
  /** How many threads hang below, at any depth. */
  readonly descendants: number
}

/** Nobody else decides the order: what goes on first, then the newest. */
function compareThreads(a: MapThread, b: MapThread): number {
  const [isDoneA, isDoneB] = [a.state === 'done', b.state === 'done']
  if (isDoneA !== isDoneB) return isDoneA ? 1 : -1
  const [timeA, timeB] = [a.updatedAt ?? '', b.updatedAt ?? '']
  return timeA === timeB ? 0 : timeA < timeB ? 1 : -1
}

/** The threads below which nothing leads back to themselves; the others would hang in the air. */
function parentsOf(threads: readonly MapThread[]): ReadonlyMap<string, string> {
  const byId = new Map(threads.map((thread) => [thread.id, thread]))
  const parents = new Map<string, string>()
  for (const { id, parentId } of threads) {
    if (parentId === null || !byId.has(parentId)) continue
    const passed = new Set([id])
    let above: string | null = parentId
    while (above !== null && !passed.has(above)) {
      passed.add(above)
      above = byId.get(above)?.parentId ?? null
    }
    if (above === null) parents.set(id, parentId)
  }
  return parents
}

export function buildThreadTree(threads: readonly MapThread[]): ThreadNode[] {
  const parents = parentsOf(threads)
  const children = Map.groupBy(threads, ({ id }) => parents.get(id) ?? null)
  const nodesBelow = (id: string | null): ThreadNode[] =>
    (children.get(id) ?? []).toSorted(compareThreads).map((thread) => {
      const below = nodesBelow(thread.id)
      return {
        thread,
        children: below,
        descendants: below.reduce((sum, { descendants }) => sum + descendants + 1, 0),
      }
    })
  return nodesBelow(null)
}

export interface ThreadRow {
  readonly node: ThreadNode
  readonly depth: number
  /** The helpers that work for this thread. */
  readonly dots: readonly ThreadNode[]
  readonly parent: ThreadRow | null
}

/** One row for each thread. A helper, and everything below it, is a dot of the row above. */
export function flattenThreads(roots: readonly ThreadNode[]): { rows: ThreadRow[]; dots: ThreadNode[] } {
  const rows: ThreadRow[] = []
  const rootDots: ThreadNode[] = []
  const addDots = (node: ThreadNode, dots: ThreadNode[]): void => {
    dots.push(node)
    for (const child of node.children) addDots(child, dots)
  }
  const walk = (
    nodes: readonly ThreadNode[],
    depth: number,
    parent: ThreadRow | null,
    parentDots: ThreadNode[],
  ): void => {
    for (const node of nodes) {
      if (node.thread.kind === 'subagent') {
        addDots(node, parentDots)
        continue
      }
      const dots: ThreadNode[] = []
      const row = { node, depth, dots, parent }
      rows.push(row)
      walk(node.children, depth + 1, row, dots)
    }
  }
  walk(roots, 0, null, rootDots)
  return { rows, dots: rootDots }
}
