import { useRef } from 'react'
import { formatShortAge } from '#ui/base/common/times.ts'
import { useAction } from '#ui/base/common/use-action.ts'
import { Button } from '#ui/base/kit/button.tsx'
import { CircleAlert } from '#ui/base/kit/icons/registry.ts'
import { Text } from '#ui/base/kit/text.tsx'
import type { WorkflowRun } from '#ui/state/api/workflow-records.ts'
import { FailureLine } from '../run/text-blocks.tsx'
import { runTitle } from '../texts/run-texts.ts'
import { focusNeighbourOf, NoticeCard, OpenThreadButton } from './notice-card.tsx'
import type { OpenRunThread } from './waiting-run.tsx'

export interface StoppedRunNoticeProps {
  notice: { readonly run: WorkflowRun; readonly occurred_at: string; readonly message: string }
  now: number
  onDismiss?: (() => Promise<unknown>) | undefined
  onOpenThread?: OpenRunThread | undefined
}

/** A run ended without having done its work. */
export function StoppedRunNotice({ notice, now, onDismiss, onOpenThread }: StoppedRunNoticeProps) {
  const { run, occurred_at, message } = notice
  const { pending, error, run: runAction } = useAction()
  const card = useRef<HTMLElement>(null)
  const title = runTitle(run)
  const { conversation_id } = run
  return (
    <NoticeCard
      ref={card}
      label={`${title} stopped`}
      icon={CircleAlert}
      tone="danger"
      head="Stopped"
      source={title}
      age={formatShortAge(occurred_at, now)}
    >
      <Text as="p" size="body" breakWords className="text-pretty whitespace-pre-wrap">
        {message}
      </Text>
      <FailureLine text={error} />
      <div className="flex gap-2 empty:hidden">
        {conversation_id && onOpenThread && <OpenThreadButton onClick={() => onOpenThread(conversation_id, title)} />}
        {onDismiss && (
          <Button
            variant="ghost"
            size="compact"
            flush={conversation_id && onOpenThread ? undefined : 'start'}
            disabled={pending}
            focusableWhenDisabled
            onClick={() =>
              void runAction(async () => {
                const focusNeighbour = focusNeighbourOf(card.current)
                await onDismiss()
                focusNeighbour()
              }, 'This notice could not be dismissed.')
            }
          >
            Dismiss
          </Button>
        )}
      </div>
    </NoticeCard>
  )
}
