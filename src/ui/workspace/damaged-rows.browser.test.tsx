import { expect, test } from 'vitest'
import { damagesOf, faultsOf, kept, type Start } from './testing/damaged-starts.tsx'

const onlyCopies: Readonly<Record<string, readonly string[]>> = {
  'conversations value': ['Hello from agent_a'],
  'conversations value.messages': ['Hello from agent_a'],
  'drafts text': ['Half a thought'],
}

const collections = [...kept].filter(([, rows]) => rows.size > 0).map(([name]) => name)
test.each(collections)(
  'without a network, with any damage to a stored row of %s, the workspace stands',
  async (name) => {
    const rows = kept.get(name)!
    const collection = name.split(' ').at(-1)!
    const starts = [...rows].flatMap(([id, row]) =>
      damagesOf(row).flatMap(([damage, damaged]): [string, Start, readonly string[]][] => {
        const [path] = damage.split(' ')
        if (path === 'id') return []
        const excused = onlyCopies[`${collection} ${path}`] ?? (collection === 'agents' ? [id] : [])
        return [[`${id} ${damage}`, { files: new Map([...kept, [name, new Map([...rows, [id, damaged]])]]) }, excused]]
      }),
    )
    expect(await faultsOf(starts)).toEqual([])
  },
)
