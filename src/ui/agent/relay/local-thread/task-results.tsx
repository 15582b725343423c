import { useState } from 'react'
import { isAccessLost } from '#shared/api-error.ts'
import { formatDateAndClock } from '#ui/base/common/times.ts'
import { useAction } from '#ui/base/common/use-action.ts'
import { Badge } from '#ui/base/kit/badge.tsx'
import { Button } from '#ui/base/kit/button.tsx'
import { Callout } from '#ui/base/kit/callout.tsx'
import { Dialog, DialogBody, DialogContent, DialogHeader, DialogTitle, DialogTrigger } from '#ui/base/kit/dialog.tsx'
import { Text } from '#ui/base/kit/text.tsx'
import type { ApiClient } from '#ui/state/api/api-client.ts'
import type { TaskResult, TaskResultsPage } from '#ui/state/api/local-thread-records.ts'

const states = {
  awaiting_result: 'Awaiting result',
  in_progress: 'Progress received',
  completed: 'Final result received',
}

const deliveries: Readonly<Record<string, string>> = {
  pending: 'Waiting to notify the agent',
  dispatching: 'Sending agent follow-up…',
  accepted: 'Agent follow-up queued',
  uncertain: 'Checking agent follow-up delivery',
  discarded: 'Agent follow-up unavailable',
  expired: 'Agent follow-up expired',
}

/** What the coding agent has handed in for its task, one page at a time. */
export function TaskResults({ api }: { api: Pick<ReturnType<ApiClient['localThread']>, 'taskResult'> }) {
  const [page, setPage] = useState<TaskResultsPage | null>(null)
  const [cursor, setCursor] = useState<string | null>(null)
  const { pending, error, run, stop } = useAction()

  const read = (next: string | null) =>
    run(async (signal) => {
      try {
        setPage(await api.taskResult({ cursor: next ?? undefined, signal }))
        setCursor(next)
      } catch (failure) {
        if (isAccessLost(failure)) setPage(null)
        throw failure
      }
    }, 'Task results are unavailable.')

  return (
    <Dialog
      onOpenChange={(isOpen) => {
        if (!isOpen) return stop()
        setPage(null)
        setCursor(null)
        void read(null)
      }}
    >
      <DialogTrigger
        render={
          <Button variant="outline" size="compact">
            Task results
          </Button>
        }
      />
      <DialogContent size="md">
        <DialogHeader>
          <DialogTitle>Task results</DialogTitle>
        </DialogHeader>
        <DialogBody className="flex flex-col gap-3">
          <div className="flex items-center justify-between gap-2">
            {page ? <Badge>{states[page.state]}</Badge> : <span />}
            <Button variant="outline" size="compact" disabled={pending} onClick={() => void read(cursor)}>
              Refresh
            </Button>
          </div>
          {error !== null && <Callout tone="danger" description={error} />}
          {pending && (
            <Text as="p" role="status" size="sm" tone="muted">
              Loading results…
            </Text>
          )}
          <div role="region" aria-label="Submitted task results" tabIndex={0} className="flex flex-col gap-4">
            {page?.results.map((result) => (
              <Result key={result.id} result={result} />
            ))}
            {!pending && error === null && page?.results.length === 0 && (
              <Text as="p" tone="muted">
                No task result has been submitted.
              </Text>
            )}
          </div>
          {page?.next_cursor && (
            <Button variant="outline" size="compact" disabled={pending} onClick={() => void read(page.next_cursor)}>
              Next results
            </Button>
          )}
        </DialogBody>
      </DialogContent>
    </Dialog>
  )
}

function Result({ result }: { result: TaskResult }) {
  const { final: isFinal, created_at: createdAt, delivery, data_expired: isExpired, data, metadata } = result
  return (
    <article>
      <h3 className="font-medium">
        {isFinal ? 'Final result' : 'Progress'}{' '}
        <Text size="sm" tone="muted">
          {formatDateAndClock(createdAt)}
        </Text>
      </h3>
      {delivery && (
        <Text as="p" size="sm" tone="muted">
          {Object.hasOwn(deliveries, delivery.state) ? deliveries[delivery.state] : delivery.state}
        </Text>
      )}
      {isExpired ? <p>Result data expired.</p> : <Json value={data} />}
      {metadata && Object.keys(metadata).length > 0 && <Json value={metadata} />}
    </article>
  )
}

const Json = ({ value }: { value: unknown }) => (
  <pre className="mt-1 overflow-x-auto rounded-md bg-surface px-3 py-2 font-mono text-ui-sm whitespace-pre-wrap wrap-anywhere">
    {JSON.stringify(value, null, 2)}
  </pre>
)
