import { useRef, useState } from 'react'
import { errorText, isAccessLost } from '#shared/api-error.ts'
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
  const [isReading, setIsReading] = useState(false)
  const [error, setError] = useState<string | null>(null)
  const reading = useRef<AbortController | null>(null)

  async function read(next: string | null): Promise<void> {
    reading.current?.abort()
    const { signal } = (reading.current = new AbortController())
    setIsReading(true)
    setError(null)
    try {
      const answer = await api.taskResult({ cursor: next ?? undefined, signal })
      if (signal.aborted) return
      setPage(answer)
      setCursor(next)
    } catch (failure) {
      if (signal.aborted) return
      setError(errorText(failure, 'Task results are unavailable.'))
      if (isAccessLost(failure)) setPage(null)
    }
    setIsReading(false)
  }

  return (
    <Dialog
      onOpenChange={(isOpen) => {
        if (isOpen) {
          setPage(null)
          setCursor(null)
          return void read(null)
        }
        reading.current?.abort()
        setIsReading(false)
        setError(null)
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
            <Button variant="outline" size="compact" disabled={isReading} onClick={() => void read(cursor)}>
              Refresh
            </Button>
          </div>
          {error !== null && <Callout tone="danger" description={error} />}
          {isReading && (
            <Text as="p" role="status" size="sm" tone="muted">
              Loading results…
            </Text>
          )}
          <div role="region" aria-label="Submitted task results" tabIndex={0} className="flex flex-col gap-4">
            {page?.results.map((result) => (
              <Result key={result.id} result={result} />
            ))}
            {!isReading && error === null && page?.results.length === 0 && (
              <Text as="p" tone="muted">
                No task result has been submitted.
              </Text>
            )}
          </div>
          {page?.next_cursor && (
            <Button variant="outline" size="compact" disabled={isReading} onClick={() => void read(page.next_cursor)}>
              Next results
            </Button>
          )}
        </DialogBody>
      </DialogContent>
    </Dialog>
  )
}

function localTime(time: string): string {
  const date = new Date(time)
  return Number.isNaN(date.getTime()) ? '' : date.toLocaleString()
}

function Result({ result }: { result: TaskResult }) {
  const { final: isFinal, created_at: createdAt, delivery, data_expired: isExpired, data, metadata } = result
  return (
    <article>
      <h3 className="font-medium">
        {isFinal ? 'Final result' : 'Progress'}{' '}
        <Text size="sm" tone="muted">
          {localTime(createdAt)}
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
