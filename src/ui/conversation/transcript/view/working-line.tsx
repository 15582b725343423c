import { type ReactNode, useEffect, useState } from 'react'
import { DotGridSpinner } from '#ui/base/common/dot-grid-spinner.tsx'
import { mergeClassNames } from '#ui/base/kit/core/merge-class-names.ts'
import { Text, VisuallyHidden } from '#ui/base/kit/text.tsx'
import type { PresentedMessage } from '#ui/state/conversation/types.ts'
import { spokenAnswer } from '../model/spoken-answer.ts'

const fadeMs = 180

/** Says what the agent is doing. Fades out with its last words when the work ends. */
export function WorkingLine({
  isWorking,
  activity,
  avatar,
}: {
  isWorking: boolean
  activity: string | null
  avatar: ReactNode
}) {
  const [lastActivity, setLastActivity] = useState(activity)
  if (isWorking && lastActivity !== activity) setLastActivity(activity)
  const [isShown, setIsShown] = useState(isWorking)
  if (isWorking && !isShown) setIsShown(true)

  useEffect(() => {
    if (isWorking) return
    const timer = setTimeout(() => setIsShown(false), fadeMs)
    return () => clearTimeout(timer)
  }, [isWorking])

  const text = (isWorking ? activity : lastActivity) || 'Working…'
  return (
    <div
      role="status"
      aria-hidden={!isWorking}
      className={mergeClassNames(
        'agent-working-line flex h-10 min-w-0 items-center gap-3 transition-opacity duration-move ease-ui-out motion-reduce:transition-none',
        !isWorking && 'pointer-events-none opacity-0 **:[animation-play-state:paused]!',
      )}
    >
      {isShown && (
        <>
          <span className="flex w-7 shrink-0 justify-center">{avatar ?? <DotGridSpinner size="md" />}</span>
          <Text truncate sheen title={text} className="text-ui-compact text-fg-muted">
            {text}
          </Text>
        </>
      )}
    </div>
  )
}

/**
 * For those who listen: one sentence when the answer is there, not every word on its way, or that the message has not
 * left yet.
 */
export function EndOfWork({
  isWorking,
  last,
  name,
  noticeOf,
}: {
  isWorking: boolean
  /** The last thing that was said, by whomever. */
  last: PresentedMessage | undefined
  name: string
  noticeOf: ((message: PresentedMessage) => string | undefined) | undefined
}) {
  const answer = last?.role === 'user' ? undefined : last
  const [isAwaited, setIsAwaited] = useState(isWorking)
  const [knownId, setKnownId] = useState(isWorking ? undefined : answer?.id)
  const [spoken, setSpoken] = useState('')
  const isWaiting = last?.delivery === 'waiting'
  // Else the older answer would be read out once more when the message waits no longer.
  if (isWaiting && spoken) setSpoken('')
  if (isWorking) {
    if (!isAwaited) setIsAwaited(true)
    if (spoken) setSpoken('')
  } else if (answer && !answer.streaming) {
    // The work may end a moment before its answer is there. Without one, such as when the message was refused, an older
    // one stands at the end.
    if (isAwaited && answer.id !== knownId) setSpoken(spokenAnswer(name, answer, noticeOf?.(answer)))
    if (isAwaited) setIsAwaited(false)
    if (answer.id !== knownId) setKnownId(answer.id)
  }
  return <VisuallyHidden role="status">{isWaiting ? 'Waiting to send' : spoken}</VisuallyHidden>
}
