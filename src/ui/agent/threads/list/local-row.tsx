import { formatShortAge } from '#ui/base/common/times.ts'
import { codingToolName } from '#ui/base/common/coding-tools.ts'
import { useMinuteClock } from '#ui/base/common/minute-clock.ts'
import { Button, IconButton } from '#ui/base/kit/button.tsx'
import { Archive } from '#ui/base/kit/icons/registry.ts'
import { Text } from '#ui/base/kit/text.tsx'
import { HarnessIcon } from '#ui/agent/models/harness-icon.tsx'
import type { LocalThread } from '#ui/state/api/clients/threads.ts'
import { localStatus } from './status.tsx'
import { ThreadRow } from './thread-row.tsx'

export interface LocalRowProps {
  thread: LocalThread
  /** Why it could not be archived or restored. */
  failure: string | undefined
  disabled: boolean
  onOpen: (thread: LocalThread) => void
  onMove: (thread: LocalThread) => void
}

/** A coding agent's thread on a person's computer. */
export function LocalRow({ thread, failure, disabled, onOpen, onMove }: LocalRowProps) {
  const now = useMinuteClock()
  const { id, title, full_title, provider, device_name: device, archived: isArchived, can_archive: canMove } = thread
  const { label, icon, tone } = localStatus(thread.status)
  const hint = isArchived ? 'Shows it in the list again' : 'Hides it here; history stays on the computer'
  const move = {
    'data-thread-action': true,
    'data-one-by-one': true,
    title: hint,
    disabled,
    onClick: () => onMove(thread),
  }
  const isButtonShown = canMove && (failure !== undefined || isArchived)
  return (
    <ThreadRow
      id={id}
      icon={<HarnessIcon provider={provider} size={14} />}
      title={title || 'New thread'}
      fullTitle={full_title}
      detail={
        failure ? (
          <Text size="sm" tone="danger" breakWords>
            {failure}
          </Text>
        ) : (
          <span className="flex min-w-0 items-center gap-1">
            <Text size="sm" tone={tone} className="flex shrink-0 items-center gap-1">
              {icon}
              {label}
            </Text>
            <span className="truncate">
              · {codingToolName(provider) ?? provider}
              {device && ` · ${device}`}
            </span>
          </span>
        )
      }
      time={formatShortAge(thread.last_activity_at, now)}
      muted={isArchived}
      disabled={disabled}
      action={
        canMove &&
        !isButtonShown && (
          <IconButton {...move} icon={Archive} label={`Archive ${title}`} size="compact" aria-description={hint} />
        )
      }
      retry={
        isButtonShown && (
          <Button
            {...move}
            variant="outline"
            size="compact"
            aria-label={`${failure ? 'Retry' : 'Restore'} ${title}`}
            aria-description={hint}
          >
            {failure ? 'Retry' : 'Restore'}
          </Button>
        )
      }
      onOpen={() => onOpen(thread)}
    />
  )
}
