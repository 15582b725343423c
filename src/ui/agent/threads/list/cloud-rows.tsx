import { createContext, memo, type ReactNode, use, useState } from 'react'
import { blocksOf, blockSize, DrawnWhenNear } from '#ui/base/common/drawn-when-near.tsx'
import { formatShortAge } from '#ui/base/common/times.ts'
import { useMinuteClock } from '#ui/base/common/minute-clock.ts'
import { Icon } from '#ui/base/kit/icon.tsx'
import { Laptop, MessagesSquare, Network } from '#ui/base/kit/icons/registry.ts'
import { createTooltipHandle, TooltipPopup, TooltipRoot, TooltipTrigger } from '#ui/base/kit/tooltip.tsx'
import type { AgentThread } from '#ui/state/api/clients/threads.ts'
import { wakeLabel } from './row-words.ts'
import { ThreadPreview } from './thread-preview.tsx'
import { rowHeights, ThreadRow } from './thread-row.tsx'

type Previews = ReturnType<typeof createTooltipHandle<AgentThread>>

const PreviewsContext = createContext<Previews | null>(null)

/** One card shows more about whichever thread the pointer rests on. */
export function ThreadPreviews({ children }: { children: ReactNode }) {
  const [previews] = useState(() => createTooltipHandle<AgentThread>())
  return (
    <PreviewsContext value={previews}>
      {children}
      <TooltipRoot handle={previews} disableHoverablePopup>
        {({ payload }) => (
          <TooltipPopup
            side="left"
            align="start"
            sideOffset={8}
            className="block w-72 max-w-(--available-width) rounded-popup border-0 bg-menu px-4 pt-3 pb-3.5 text-ui-compact font-normal shadow-menu"
          >
            {payload && <ThreadPreview thread={payload} />}
          </TooltipPopup>
        )}
      </TooltipRoot>
    </PreviewsContext>
  )
}

function iconOf({ kind, execution }: AgentThread) {
  if (kind === 'subagent') return Network
  return execution ? Laptop : MessagesSquare
}

const CloudRow = memo(function CloudRow({
  thread,
  now,
  onOpen,
}: {
  thread: AgentThread
  now: number
  onOpen: (thread: AgentThread) => void
}) {
  const previews = use(PreviewsContext)
  const { id, title, attention, has_active_run: isActive, snoozed_until: until, updated_at: updatedAt } = thread
  return (
    <ThreadRow
      id={id}
      icon={<Icon icon={iconOf(thread)} size="sm" />}
      title={title || 'New thread'}
      detail={attention && <span className="block truncate">{attention.text}</span>}
      time={isActive ? null : (wakeLabel(until, now) ?? formatShortAge(updatedAt, now))}
      wrap={(row) =>
        previews ? <TooltipTrigger handle={previews} payload={thread} delay={600} closeDelay={0} render={row} /> : row
      }
      onOpen={() => onOpen(thread)}
    />
  )
})

const heightOf = (threads: readonly AgentThread[]) =>
  threads.reduce((sum, { attention }) => sum + (attention ? rowHeights.double : rowHeights.single), 0)

interface CloudRowsProps {
  threads: readonly AgentThread[]
  /** How many rows stand above these. */
  offset?: number
  onOpen: (thread: AgentThread) => void
}

/** The rows of a list. Those that are far from view are only drawn when they come near, since there may be thousands. */
export function CloudRows({ threads, offset = 0, onOpen }: CloudRowsProps) {
  const now = useMinuteClock()
  return blocksOf(threads).map(({ start, rows }) => (
    <DrawnWhenNear key={start} as="li" height={heightOf(rows)} isNeeded={offset + start < blockSize}>
      {() => rows.map((thread) => <CloudRow key={thread.id} thread={thread} now={now} onOpen={onOpen} />)}
    </DrawnWhenNear>
  ))
}
