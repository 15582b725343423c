import type { WorkflowStep } from './build-steps.ts'
import { approvalCondition, conditionText, statusCondition } from './conditions.ts'

export interface BranchPath {
  /** The status of the source step that leads here. */
  readonly label: string
  readonly nodes: readonly DiagramNode[]
}

/** What is drawn, from the top down. */
export type DiagramNode =
  | { readonly type: 'step'; readonly step: WorkflowStep }
  | { readonly type: 'parallel'; readonly step: WorkflowStep; readonly paths: readonly (readonly DiagramNode[])[] }
  | { readonly type: 'loop'; readonly step: WorkflowStep; readonly nodes: readonly DiagramNode[] }
  | { readonly type: 'branch'; readonly source: string; readonly paths: readonly BranchPath[] }
  | {
      readonly type: 'gate'
      readonly condition: string
      readonly text: string | null
      readonly nodes: readonly DiagramNode[]
    }

type Condition = NonNullable<ReturnType<typeof statusCondition>>

const belongsTo = (node: DiagramNode, stepId: string): boolean => 'step' in node && node.step.id === stepId

export const buildDiagram = (steps: readonly WorkflowStep[]): DiagramNode[] => simplify(place(steps, []))

/** Adds the nodes of the steps to a sequence. */
function place(steps: readonly WorkflowStep[], sequence: readonly DiagramNode[]): readonly DiagramNode[] {
  return steps.reduce((list, step) => {
    const { condition } = step
    if (condition === null) return [...list, ...nodesOf(step)]
    const status = statusCondition(condition)
    const attached = status && attach(list, status, nodesOf(step))
    return (
      attached ?? [...list, { type: 'gate' as const, condition, text: conditionText(condition), nodes: nodesOf(step) }]
    )
  }, sequence)
}

function nodesOf(step: WorkflowStep): readonly DiagramNode[] {
  const own: DiagramNode[] = step.ownKind === null ? [] : [{ type: 'step', step: { ...step, kind: step.ownKind } }]
  if (step.kind === 'parallel') {
    const paths = step.children.map((child) => buildDiagram([child]))
    return [{ type: 'parallel', step, paths: own.length > 0 ? [own, ...paths] : paths }]
  }
  if (step.kind === 'loop') return [{ type: 'loop', step, nodes: simplify(place(step.children, own)) }]
  return place(step.children, [{ type: 'step', step }])
}

/** The sequence with the nodes on a path of their own, behind the step that decides; null when it is not there. */
function attach(
  list: readonly DiagramNode[],
  condition: Condition,
  nodes: readonly DiagramNode[],
): readonly DiagramNode[] | null {
  const { source, value } = condition
  const last = list.at(-1)
  const withLast = (node: DiagramNode) => list.with(-1, node)
  if (last?.type === 'branch' && last.source === source) {
    const index = last.paths.findIndex(({ label }) => label === value)
    const path = last.paths[index]
    const paths = path
      ? last.paths.with(index, { ...path, nodes: [...path.nodes, ...nodes] })
      : [...last.paths, { label: value, nodes }]
    return withLast({ ...last, paths })
  }
  if (list.some((node) => belongsTo(node, source))) {
    return [...list, { type: 'branch', source, paths: [{ label: value, nodes }] }]
  }
  if (last?.type === 'branch') {
    for (const [index, path] of last.paths.entries()) {
      const longer = attach(path.nodes, condition, nodes)
      if (longer) return withLast({ ...last, paths: last.paths.with(index, { ...path, nodes: longer }) })
    }
  }
  if (last?.type === 'gate') {
    const longer = attach(last.nodes, condition, nodes)
    if (longer) return withLast({ ...last, nodes: longer })
  }
  return null
}

/** Leaves out the boxes that only say that a step follows the one above it. */
function simplify(list: readonly DiagramNode[]): DiagramNode[] {
  const simple: DiagramNode[] = []
  for (const node of list) {
    if (node.type === 'gate') {
      const nodes = simplify(node.nodes)
      const approved = approvalCondition(node.condition)
      const last = simple.at(-1)
      const followsApproval = approved !== null && last?.type === 'step' && last.step.id === approved
      simple.push(...(followsApproval ? nodes : [{ ...node, nodes }]))
    } else if (node.type === 'branch') {
      const paths = node.paths.map((path) => ({ ...path, nodes: simplify(path.nodes) }))
      const [first] = paths
      const isPlain = paths.length === 1 && first?.label === 'done' && isRightAfter(simple, node.source)
      simple.push(...(isPlain ? first.nodes : [{ ...node, paths }]))
    } else simple.push(node)
  }
  return simple
}

/** Nothing stands between the end of the list and the step but its own children. */
function isRightAfter(list: readonly DiagramNode[], stepId: string): boolean {
  const index = list.findLastIndex((node) => belongsTo(node, stepId))
  const source = list[index]
  if (!source || !('step' in source)) return false
  const children = new Set(source.step.children)
  return list.slice(index + 1).every((node) => node.type === 'step' && children.has(node.step))
}

/** A run went along here. */
export function isReached(nodes: readonly DiagramNode[], statuses: ReadonlyMap<string, string>): boolean {
  return nodes.some((node) => {
    if (node.type === 'step') return statuses.has(node.step.id)
    if (node.type === 'parallel') return node.paths.some((path) => isReached(path, statuses))
    if (node.type === 'branch') return node.paths.some((path) => isReached(path.nodes, statuses))
    return isReached(node.nodes, statuses)
  })
}

/** The paths that a run did not take, once it is known which one it did. */
export function untakenPaths(
  { source, paths }: Extract<DiagramNode, { type: 'branch' }>,
  statuses: ReadonlyMap<string, string> | null,
): ReadonlySet<BranchPath> {
  if (!statuses) return new Set()
  const untaken = paths.filter((path) => !isReached(path.nodes, statuses))
  const isDecided = untaken.length < paths.length || statuses.get(source) === 'succeeded'
  return new Set(isDecided ? untaken : [])
}
