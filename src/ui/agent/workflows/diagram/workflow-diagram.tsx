import { Fragment, type ReactNode, useMemo } from 'react'
import { mergeClassNames } from '#ui/base/kit/core/merge-class-names.ts'
import { Icon, type IconSource } from '#ui/base/kit/icon.tsx'
import { Columns2, Flag, GitBranch, Repeat } from '#ui/base/kit/icons/registry.ts'
import { Text } from '#ui/base/kit/text.tsx'
import { buildDiagram, type DiagramNode, untakenPaths } from '../model/build-diagram.ts'
import type { WorkflowStep } from '../model/build-steps.ts'
import { branchPathLabel, conditionText } from '../model/conditions.ts'
import { humanizeStepId } from '../model/names.ts'
import { uncapitalized } from '../texts/origins.ts'
import { StepCard } from './step-card.tsx'

interface DiagramLook {
  /** By step id; null while no run is shown. */
  statuses: ReadonlyMap<string, string> | null
  selected: string | null
  onSelect?: ((stepId: string) => void) | undefined
  renderDetail?: ((step: WorkflowStep) => ReactNode) | undefined
}

export interface WorkflowDiagramProps extends DiagramLook {
  steps: readonly WorkflowStep[]
}

/** A workflow from its first step down to its end. */
export function WorkflowDiagram({ steps, ...look }: WorkflowDiagramProps) {
  const nodes = useMemo(() => buildDiagram(steps), [steps])
  return (
    <section aria-label="Workflow steps" className="flex w-full flex-col items-center">
      <Sequence nodes={nodes} look={look} dimmed={false} isFirst />
      {nodes.length > 0 && <DownArrow />}
      <span className="flex h-7 items-center gap-1.5 rounded-full bg-surface px-3 text-ui-compact text-fg-muted">
        <Icon icon={Flag} size="sm" />
        End
      </span>
    </section>
  )
}

export function DownArrow({ className }: { className?: string }) {
  return (
    <svg
      viewBox="0 0 12 22"
      fill="none"
      aria-hidden
      className={mergeClassNames('my-0.5 h-[22px] w-3 shrink-0 text-line-control', className)}
    >
      <path d="M6 1v19M2 16l4 4 4-4" stroke="currentColor" strokeWidth="1.5" strokeLinecap="round" />
    </svg>
  )
}

interface PartProps {
  look: DiagramLook
  dimmed: boolean
}

function Sequence({
  nodes,
  isFirst = false,
  ...part
}: PartProps & { nodes: readonly DiagramNode[]; isFirst?: boolean }) {
  return nodes.map((node, index) => (
    <Fragment key={keyOf(nodes, node, index)}>
      {index > 0 ? <DownArrow /> : !isFirst && <span className="h-1" />}
      <Node node={node} {...part} />
    </Fragment>
  ))
}

/** A step is known by its id, which another one may have too: those of a step's own list follow it in the same line. */
function keyOf(nodes: readonly DiagramNode[], node: DiagramNode, index: number): string | number {
  if (!('step' in node)) return index
  const isFirst = nodes.findIndex((one) => 'step' in one && one.step.id === node.step.id) === index
  return isFirst ? `step:${node.step.id}` : index
}

function Node({ node, look, dimmed }: PartProps & { node: DiagramNode }) {
  const part = { look, dimmed }
  if (node.type === 'step') {
    const { step } = node
    const { statuses, selected, onSelect, renderDetail } = look
    return (
      <StepCard
        step={step}
        status={statuses?.get(step.id)}
        selected={selected === step.id}
        dimmed={dimmed}
        onSelect={onSelect && (() => onSelect(step.id))}
        renderDetail={renderDetail}
      />
    )
  }
  if (node.type === 'branch') {
    const untaken = untakenPaths(node, look.statuses)
    return (
      <GroupBox icon={GitBranch} title={`Depends on ${humanizeStepId(node.source)}`} dimmed={dimmed}>
        {node.paths.map((path) => (
          <Path
            key={path.label}
            {...part}
            nodes={path.nodes}
            dimmed={dimmed || untaken.has(path)}
            label={branchPathLabel(path.label)}
            isTaken={look.statuses !== null && !untaken.has(path)}
          />
        ))}
      </GroupBox>
    )
  }
  if (node.type === 'parallel') {
    return (
      <GroupBox icon={Columns2} title={`${humanizeStepId(node.step.id)} · at the same time`} dimmed={dimmed}>
        {node.paths.map((nodes, index) => (
          // Branches have no name of their own, and their order is theirs.
          <Path key={index} {...part} nodes={nodes} />
        ))}
      </GroupBox>
    )
  }
  return (
    <GroupBox {...headOf(node)} dimmed={dimmed}>
      <Path {...part} nodes={node.nodes} />
    </GroupBox>
  )
}

function headOf(node: Extract<DiagramNode, { type: 'gate' | 'loop' }>) {
  if (node.type === 'gate') {
    return {
      icon: GitBranch,
      title: node.text === null ? 'Only in some cases' : `Only if ${uncapitalized(node.text)}`,
    }
  }
  const { id, repeat } = node.step
  if (!repeat) return { icon: Repeat, title: `Repeat ${humanizeStepId(id)}` }
  const until = conditionText(repeat.until)
  return {
    icon: Repeat,
    title: `Repeats up to ${repeat.max} times`,
    detail: `Stops once ${until === null ? 'it’s done' : uncapitalized(until)}`,
  }
}

interface GroupBoxProps {
  icon: IconSource
  title: string
  detail?: string
  dimmed: boolean
  children: ReactNode
}

function GroupBox({ icon, title, detail, dimmed, children }: GroupBoxProps) {
  return (
    <div
      role="group"
      aria-label={title}
      className="w-full rounded-xl border border-(--agents-workflow-group-edge) bg-(--agents-workflow-group-fill) px-2 pb-2"
    >
      <div className="flex min-h-9 items-start gap-2 px-2 py-2 text-ui-compact text-fg-muted">
        <span className="flex h-[1lh] items-center">
          <Icon icon={icon} size="sm" />
        </span>
        <div className="min-w-0 wrap-anywhere">
          <div className={mergeClassNames('font-medium', dimmed && 'text-fg-subtle')}>{title}</div>
          {detail && (
            <Text as="div" size="sm" tone="subtle">
              {detail}
            </Text>
          )}
        </div>
      </div>
      <div className="flex flex-col gap-2">{children}</div>
    </div>
  )
}

function Path({
  nodes,
  label,
  isTaken = false,
  ...part
}: PartProps & { nodes: readonly DiagramNode[]; label?: string; isTaken?: boolean }) {
  return (
    <div className="flex flex-col items-center border-t border-line-faint pt-1 first:border-0 first:pt-0">
      {label && (
        <div
          className={mergeClassNames(
            'flex min-h-6 w-full items-center gap-2 px-2.5 text-ui-sm text-fg-muted',
            part.dimmed && 'text-fg-subtle',
          )}
        >
          <span
            className={mergeClassNames('size-2 shrink-0 rounded-full bg-fg-subtle', isTaken && 'bg-tone-success')}
          />
          <span className="wrap-anywhere">{label}</span>
        </div>
      )}
      <Sequence nodes={nodes} {...part} />
    </div>
  )
}
