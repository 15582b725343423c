import { expect, test } from 'vitest'
import { buildDiagram, type DiagramNode, untakenPaths } from './build-diagram.ts'
import { buildWorkflowSteps } from './build-steps.ts'
import { branchPathLabel } from './conditions.ts'
import { firstUnsettledStep, statusesFromFlow } from './run-statuses.ts'

type Entry = Record<string, unknown>

/** The diagram as lines, each level further in. */
function outline(nodes: readonly DiagramNode[], indent = ''): string[] {
  const inner = `${indent}  `
  return nodes.flatMap((node) => {
    if (node.type === 'step') return [`${indent}${node.step.id} (${node.step.kind})`]
    if (node.type === 'branch') {
      const paths = node.paths.flatMap((path) => [
        `${inner}${branchPathLabel(path.label)}`,
        ...outline(path.nodes, `${inner}  `),
      ])
      return [`${indent}on ${node.source}`, ...paths]
    }
    if (node.type === 'parallel') {
      return [`${indent}parallel ${node.step.id}`, ...node.paths.flatMap((path) => ['-', ...outline(path, inner)])]
    }
    const title = node.type === 'gate' ? `if ${node.text ?? '…'}` : `loop ${node.step.id}`
    return [indent + title, ...outline(node.nodes, inner)]
  })
}

const on = (source: string, status: string) => `$${source}.json.status == "${status}"`
const step = (id: string, condition?: string, more: Entry = {}): Entry => ({
  id,
  pipeline: 'run',
  ...(condition && { condition }),
  ...more,
})

const drawings: [name: string, steps: Entry[], lines: string[]][] = [
  ['a step after another that is done', [step('a'), step('b', on('a', 'done'))], ['a (pipeline)', 'b (pipeline)']],
  [
    'two ways to go on',
    [step('a'), step('b', on('a', 'done')), step('c', on('a', 'failed')), step('d', on('a', 'done'))],
    [
      'a (pipeline)',
      'on a',
      '  If it’s done',
      '    b (pipeline)',
      '    d (pipeline)',
      '  If it fails',
      '    c (pipeline)',
    ],
  ],
  [
    'a step after one on a path',
    [step('a'), step('b', on('a', 'failed')), step('c', on('b', 'done'))],
    ['a (pipeline)', 'on a', '  If it fails', '    b (pipeline)', '    c (pipeline)'],
  ],
  [
    'what an approval lets through',
    [{ id: 'review', approval: 'Go?' }, step('b', '$review.approved'), step('c', '!$review.approved')],
    ['review (approval)', 'b (pipeline)', 'if you decline', '  c (pipeline)'],
  ],
  [
    'conditions in words, and without',
    [step('a', `${on('a', 'done')} && $b.approved`), step('b', '(1)')],
    ['if A status is “done” and B is approved', '  a (pipeline)', 'if …', '  b (pipeline)'],
  ],
  [
    'branches at the same time',
    [{ id: 'p', parallel: { branches: [step('a'), step('b')] } }],
    ['parallel p', '-', '  a (pipeline)', '-', '  b (pipeline)'],
  ],
  [
    'a loop that does something itself',
    [{ id: 'each', pipeline: 'openclaw.agent.read', for_each: '$rows' }],
    ['loop each', '  each (agent)'],
  ],
  [
    'checkpoints of a pipeline',
    [step('a', undefined, { pipeline: 'two' }), step('b', undefined, { pipeline: 'one' })],
    ['a (pipeline)', 'a-approval-1 (approval)', 'a-input-2 (input)', 'b (approval)'],
  ],
]
const checkpoints = {
  one: [{ kind: 'approval', prompt: 'Pay?' }],
  two: [{ kind: 'approval' }, { kind: 'input' }],
}
test.each(drawings)('draws %s', (_, steps, lines) => {
  expect(outline(buildDiagram(buildWorkflowSteps({ steps }, checkpoints).steps))).toEqual(lines)
})

const nest = (depth: number): Entry => ({ id: `n${depth}`, ...(depth > 0 && { steps: [nest(depth - 1)] }) })
const incomplete: [name: string, steps: unknown, count: number, truncated: boolean, omitted: boolean][] = [
  ['whole', [nest(4)], 1, false, false],
  ['too deep', [nest(5)], 1, false, true],
  ['with a step without an id', [step('a'), { pipeline: 'rm' }], 1, false, true],
  ['with an id twice', [step('a'), step('a')], 1, false, true],
  ['with steps beside its branches', [{ id: 'a', parallel: { branches: [] }, steps: [step('b')] }], 1, false, true],
  ['too long', Array.from({ length: 65 }, (_, index) => step(`s${index}`)), 64, true, false],
  ['no list', 'all', 0, false, true],
]
test.each(incomplete)('a definition that is %s', (_, steps, count, truncated, omitted) => {
  const model = buildWorkflowSteps({ steps })
  expect([model.steps.length, model.truncated, model.omitted]).toEqual([count, truncated, omitted])
})

test('a run dims the paths that it did not take, and opens at the step that needs a look', () => {
  const { steps } = buildWorkflowSteps({ steps: [step('a'), step('b', on('a', 'done')), step('c', on('a', 'failed'))] })
  const flow = (...list: [string, string][]) => ({
    status: 'failed',
    workflow_digest: 'd',
    flow_steps: list.map(([definition_step_id, status]) => ({ definition_step_id, status })),
  })
  const run = flow(['a', 'succeeded'], ['b', 'failed'])
  const statuses = statusesFromFlow(run, 'd', steps)
  const branch = buildDiagram(steps)[1] as Extract<DiagramNode, { type: 'branch' }>
  expect([...untakenPaths(branch, statuses)].map(({ label }) => label)).toEqual(['failed'])
  expect(untakenPaths(branch, null).size).toBe(0)
  expect(firstUnsettledStep(run, statuses)).toBe('b')
  expect(firstUnsettledStep(flow(['a', 'succeeded']), statuses)).toBe('a')
  expect(firstUnsettledStep({ ...flow(['a', 'succeeded']), status: 'succeeded' }, statuses)).toBeNull()
  expect(statusesFromFlow(run, 'other', steps)).toBeNull()
  expect(statusesFromFlow(flow(['gone', 'succeeded']), 'd', steps)).toBeNull()
})
