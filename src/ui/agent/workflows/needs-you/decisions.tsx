import { useState } from 'react'
import { isFiniteNumber } from '#shared/checks.ts'
import { useAction } from '#ui/base/common/use-action.ts'
import { Badge } from '#ui/base/kit/badge.tsx'
import { Button } from '#ui/base/kit/button.tsx'
import { Text } from '#ui/base/kit/text.tsx'
import type { DecisionHistory, EvaluatorResult, RunDecision } from '#ui/state/api/workflow-records.ts'
import type { WorkflowAccess } from '../run/run-store.ts'
import { FailureLine } from '../run/text-blocks.tsx'
import { capitalized } from '../texts/origins.ts'

const statusLabel = (status: string) => capitalized(status.replaceAll('_', ' '))

const reasonTexts = new Map([
  ['provider_unavailable', 'The evaluator was unavailable.'],
  ['invalid_response', 'The evaluator did not return a usable answer.'],
  ['attempt_lost', 'The attempt ended without a confirmed answer.'],
  ['context_too_large', 'The evidence exceeded the evaluation limit.'],
  ['below_threshold', 'The evidence did not meet the decision threshold.'],
])

const percent = (share: number) => `${Math.round(share * 100)}%`
const isGiven = isFiniteNumber

/** The lines of one evaluator's answer. */
export function evaluatorLines(result: EvaluatorResult): string[] {
  const { decision, reason, source, type, probability, probabilities, score, pass_at, confidence, threshold } = result
  const passAt = pass_at !== undefined && pass_at !== null ? ` · Pass at: ${pass_at}` : ''
  const lines = [
    `Outcome: ${decision}`,
    reason && reasonTexts.get(reason),
    source === 'fallback' && 'No usable evaluator result; the workflow received an uncertain answer.',
    isGiven(probability) && `Probability of ${type === 'score' ? 'passing' : 'yes'}: ${percent(probability)}`,
    ...Object.entries(probabilities ?? {}).map(([label, share]) => isGiven(share) && `${label}: ${percent(share)}`),
    isGiven(score) && `Score: ${score.toFixed(2)}${passAt}`,
    isGiven(confidence) && `Evaluator confidence: ${percent(confidence)}`,
    isGiven(threshold) && `Decision threshold: ${percent(threshold)}`,
  ]
  return lines.filter((line) => typeof line === 'string')
}

export interface DecisionHistoryViewProps {
  access: WorkflowAccess
  runId: string
  history: DecisionHistory
}

/** How evaluators judged what a run did. */
export function DecisionHistoryView({ access: { api, call }, runId, history }: DecisionHistoryViewProps) {
  const [older, setOlder] = useState<DecisionHistory | null>(null)
  const { pending, error, run, stop } = useAction()
  const page = older ?? history
  if (page.items.length === 0 && !older) return null
  const next = page.pagination?.next

  const loadOlder = (cursor: string) =>
    run(async (signal) => {
      const { decision_history } = await api.workflowRun({ ...call, runId, decisionCursor: cursor, signal })
      if (!decision_history) throw new Error('Decision history is unavailable. Try again.')
      setOlder(decision_history)
    }, 'Could not load older decisions. Try again.')

  const showLatest = () => {
    stop()
    setOlder(null)
  }

  return (
    <section aria-label="Decision history" className="flex flex-col gap-2">
      <div>
        <Text as="h4" weight="medium" className="text-ui-compact">
          Decisions
        </Text>
        <Text as="p" size="sm" tone="muted">
          These are judgments from the recorded evidence.
        </Text>
      </div>
      <ol className="m-0 flex list-none flex-col gap-3 p-0">
        {page.items.map((decision) => (
          <li key={`${decision.position}:${decision.attempt}`}>
            <DecisionView decision={decision} />
          </li>
        ))}
      </ol>
      <FailureLine text={error} />
      <div className="flex gap-2 empty:hidden">
        {next && (
          <Button variant="secondary" size="compact" disabled={pending} onClick={() => void loadOlder(next)}>
            {pending ? 'Loading…' : 'Older decisions'}
          </Button>
        )}
        {older && (
          <Button variant="ghost" size="compact" onClick={showLatest}>
            Latest decisions
          </Button>
        )}
      </div>
    </section>
  )
}

function DecisionView({ decision }: { decision: RunDecision }) {
  const { position, attempt, status, questions, attempted_at, usage_confirmed } = decision
  return (
    <div className="flex flex-col gap-1 text-ui-compact">
      <div className="flex items-center justify-between gap-2">
        <span>
          Decision {position} · Attempt {attempt}
        </span>
        <Badge size="sm" tone={status === 'interrupted' ? 'warning' : 'neutral'}>
          {statusLabel(status)}
        </Badge>
      </div>
      {questions.map(({ name, prompt, result }) => (
        <div key={name}>
          <Text as="p" breakWords className="text-ui-compact">
            {prompt}
          </Text>
          {result ? <EvaluatorResultView result={result} /> : <Muted>No answer recorded.</Muted>}
        </div>
      ))}
      {attempted_at && !usage_confirmed && <Muted>Usage is not yet confirmed.</Muted>}
    </div>
  )
}

const Muted = ({ children }: { children: string }) => (
  <Text as="p" size="sm" tone="muted">
    {children}
  </Text>
)

export const EvaluatorResultView = ({ result }: { result: EvaluatorResult }) => (
  <ul className="m-0 list-none p-0 text-ui-sm wrap-anywhere text-fg-muted">
    {evaluatorLines(result).map((line) => (
      <li key={line}>{line}</li>
    ))}
  </ul>
)
