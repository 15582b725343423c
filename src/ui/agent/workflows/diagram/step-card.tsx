import type { ReactNode } from 'react'
import { Badge, type BadgeProps } from '#ui/base/kit/badge.tsx'
import { CollapsiblePanel, CollapsibleRoot, HeadlessCollapsibleTrigger } from '#ui/base/kit/collapsible.tsx'
import { mergeClassNames } from '#ui/base/kit/core/merge-class-names.ts'
import { focusOutlineInside } from '#ui/base/kit/core/states.ts'
import type { IconSource } from '#ui/base/kit/icon.tsx'
import { CheckCircle2, Clock, LoaderCircle, Pause, XCircle } from '#ui/base/kit/icons/registry.ts'
import { Text } from '#ui/base/kit/text.tsx'
import type { WorkflowStep } from '../model/build-steps.ts'
import { humanizeStepId } from '../model/names.ts'
import { recipientLabel, stepSummary } from '../model/step-texts.ts'
import { stepKindLook, StepTile } from './step-kinds.tsx'

interface StatusLook {
  readonly label: string
  readonly icon: IconSource
  readonly tone: BadgeProps['tone']
  readonly edge?: string
}

const statusLooks = new Map<string, StatusLook>([
  ['succeeded', { label: 'Done', icon: CheckCircle2, tone: 'success' }],
  ['running', { label: 'Running', icon: LoaderCircle, tone: 'info', edge: 'border-tone-info' }],
  ['waiting', { label: 'Needs you', icon: Pause, tone: 'warning', edge: 'border-tone-warning/55' }],
  ['sleeping', { label: 'Waiting', icon: Clock, tone: 'neutral' }],
  ['failed', { label: 'Failed', icon: XCircle, tone: 'danger', edge: 'border-tone-danger' }],
])

const spinning = '[&_svg]:animate-ui-turn motion-reduce:[&_svg]:animate-none'

export interface StepCardProps {
  step: WorkflowStep
  /** In the run that is shown. */
  status: string | undefined
  selected: boolean
  dimmed: boolean
  onSelect: (() => void) | undefined
  renderDetail: ((step: WorkflowStep) => ReactNode) | undefined
}

export function StepCard({ step, status, selected, dimmed, onSelect, renderDetail }: StepCardProps) {
  const look = status === undefined ? undefined : statusLooks.get(status)
  const summary = stepSummary(step)
  const className = mergeClassNames(
    'w-full overflow-clip rounded-popup border bg-raised text-ui-compact transition-[border-color,box-shadow] duration-hover ease-(--agents-workflow-ease-out) motion-reduce:transition-none',
    selected
      ? 'border-(--agents-workflow-selected-edge) shadow-(--agents-workflow-selected-halo)'
      : [
          look?.edge ?? 'border-(--agents-workflow-card-edge)',
          !dimmed && 'shadow-(--agents-workflow-card-lift)',
          !dimmed && onSelect && 'hover:shadow-(--agents-workflow-card-hover-lift)',
        ],
  )
  const head = (
    <>
      <StepHead step={step} look={look} isRunning={status === 'running'} dimmed={dimmed} />
      {summary && (
        <span
          className={mergeClassNames(
            '-mt-1 block ps-[42px] pe-3 pb-2 wrap-anywhere text-fg-muted',
            // An open card shows all of it.
            !selected && 'line-clamp-2 pb-0 mb-2',
          )}
        >
          {summary}
        </span>
      )}
    </>
  )
  if (!onSelect) return <div className={className}>{head}</div>
  return (
    <CollapsibleRoot open={selected} onOpenChange={() => onSelect()} className={className}>
      <HeadlessCollapsibleTrigger
        className={mergeClassNames('block w-full cursor-pointer rounded-[inherit] text-start', focusOutlineInside)}
      >
        {head}
      </HeadlessCollapsibleTrigger>
      <CollapsiblePanel>
        <div className="flex flex-col gap-2 border-t border-line-soft px-3 py-2">{renderDetail?.(step)}</div>
      </CollapsiblePanel>
    </CollapsibleRoot>
  )
}

function StepHead({
  step,
  look,
  isRunning,
  dimmed,
}: {
  step: WorkflowStep
  look: StatusLook | undefined
  isRunning: boolean
  dimmed: boolean
}) {
  const kind = stepKindLook(step.kind)
  const title = humanizeStepId(step.id)
  const label = recipientLabel(step) ?? kind.label
  return (
    <span className="flex h-10 items-center gap-2.5 ps-2 pe-2.5">
      <StepTile look={kind} dimmed={dimmed} />
      <Text weight="medium" truncate tone={dimmed ? 'muted' : 'default'} title={title} className="flex-1">
        {title}
      </Text>
      {look ? (
        <Badge size="sm" tone={look.tone} icon={look.icon} className={isRunning ? spinning : undefined}>
          {look.label}
        </Badge>
      ) : (
        label !== title && (
          <Text size="sm" tone="subtle" truncate title={label} className="max-w-1/2">
            {label}
          </Text>
        )
      )}
    </span>
  )
}
