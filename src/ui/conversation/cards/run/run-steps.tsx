import type { RunSpec, RunStep } from '#shared/records/cards/run.ts'
import { formatDuration } from '../format/numbers.ts'
import { CardFold, FoldChevron } from '../frame/card-fold.tsx'
import { CardLink } from '../frame/card-link.tsx'
import { CardInferenceList } from '../frame/inference-list.tsx'
import { SidewaysScroll } from '../frame/sideways-scroll.tsx'
import { CardInferenceChip } from '../kit/marks.tsx'
import { CardStatusGlyph } from '../kit/status-glyph.tsx'
import { inferenceChipTones } from '../kit/tones.ts'
import { failurePoint, isExpandable, runStatuses, stepDuration } from './run-model.ts'

interface TopStepProps {
  step: RunStep
  source: RunSpec['source']
  /** Of all steps, in seconds. */
  longest: number
  isOpen: boolean
  onToggle: (id: string, isOpen: boolean) => void
}

export function TopStep({ step, source, longest, isOpen, onToggle }: TopStepProps) {
  const canOpen = isExpandable(step)
  const point = failurePoint(step)
  const duration = stepDuration(step, source.read_at)
  const row = (
    <>
      <StatusGlyph step={step} />
      <span className="run-name">
        <CardLink href={canOpen ? undefined : step.url}>{step.name}</CardLink>
      </span>
      {point && <span className="run-point">failed at {point.name}</span>}
      {!isOpen &&
        step.inference?.map(({ text, tone = 'neutral' }, index) => (
          <CardInferenceChip key={index} tone={inferenceChipTones[tone]}>
            {text}
          </CardInferenceChip>
        ))}
      {canOpen && <FoldChevron />}
      <span className="card-grow" />
      <span className="run-bar">
        {duration !== null && <i style={{ width: `${Math.max(2, (duration / longest) * 100).toFixed(1)}%` }} />}
      </span>
      <StepDuration step={step} readAt={source.read_at} />
    </>
  )
  return (
    <li data-status={step.status}>
      {canOpen ? (
        <CardFold
          summary={row}
          open={isOpen}
          onOpenChange={(next) => onToggle(step.id, next)}
          hasChevron={false}
          className="run-row"
        >
          <div className="run-detail">
            <StepDetail step={step} readAt={source.read_at} />
            {step.url && (
              <p>
                <CardLink href={step.url} className="card-link-plain card-muted">
                  Open {step.name} in {source.tool}
                </CardLink>
              </p>
            )}
          </div>
        </CardFold>
      ) : (
        <div className="run-row">{row}</div>
      )}
    </li>
  )
}

function StatusGlyph({ step: { status } }: { step: RunStep }) {
  const { glyph, label } = runStatuses[status]
  return <CardStatusGlyph status={glyph} label={label} />
}

function StepDuration({ step, readAt }: { step: RunStep; readAt: string }) {
  const duration = stepDuration(step, readAt)
  if (duration === null || (duration === 0 && step.status !== 'passed'))
    return <span className="run-duration card-quiet">{runStatuses[step.status].label}</span>
  const text = formatDuration(duration * 1000)
  return (
    <span className="run-duration">
      {step.status === 'running' ? (
        <>
          <span className="sr-only">running for </span>
          {text} <small>so far</small>
        </>
      ) : (
        text
      )}
    </span>
  )
}

function StepDetail({ step, readAt }: { step: RunStep; readAt: string }) {
  const { children = [], log_tail, inference } = step
  return (
    <>
      {children.length > 0 && (
        <ol>
          {children.map((child) => (
            <li key={child.id} data-status={child.status}>
              <div className="run-child">
                <StatusGlyph step={child} />
                <span className="run-name">
                  <CardLink href={child.url}>{child.name}</CardLink>
                </span>
                <span className="card-grow" />
                <StepDuration step={child} readAt={readAt} />
              </div>
              {isExpandable(child) && (
                <div className="run-inner">
                  <StepDetail step={child} readAt={readAt} />
                </div>
              )}
            </li>
          ))}
        </ol>
      )}
      {log_tail && <LogExcerpt log={log_tail} />}
      <CardInferenceList items={inference} />
    </>
  )
}

function LogExcerpt({ log: { lines, highlight = [] } }: { log: NonNullable<RunStep['log_tail']> }) {
  return (
    <div>
      <SidewaysScroll label="the log" className="card-code-block">
        <div>
          {lines.map((line, index) => (
            <div key={index} data-hit={highlight.includes(index) ? 'bad' : undefined}>
              {line || ' '}
            </div>
          ))}
        </div>
      </SidewaysScroll>
    </div>
  )
}
