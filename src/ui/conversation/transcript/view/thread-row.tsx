import { type ReactNode, useState } from 'react'
import type { ThreadLink, ThreadMessage, ToolThread } from '#shared/records/thread-link.ts'
import { isBlank } from '#shared/checks.ts'
import { CollapsiblePanel, CollapsibleRoot, CollapsibleTrigger } from '#ui/base/kit/collapsible.tsx'
import { Icon } from '#ui/base/kit/icon.tsx'
import { iconRegistry } from '#ui/base/kit/icons/registry.ts'
import { Link } from '#ui/base/kit/link.tsx'
import { openThreadLinkClick } from '../../markdown/link-clicks.ts'
import { TranscriptMarkdown } from './transcript-markdown.tsx'
import { useTranscript } from './transcript-context.ts'

const line = 'flex min-h-6 w-full min-w-0 items-center gap-1.5 text-ui-compact text-fg-muted'

/** Another conversation that the agent began or wrote to. */
export function ThreadRow({ thread }: { thread: ToolThread }) {
  return (
    <div className={line}>
      <Icon icon={iconRegistry.MessagesSquare} size="sm" />
      {/* The title comes last, and matters most. */}
      <span className="line-clamp-2 min-w-0 wrap-anywhere">
        {thread.kind === 'created' ? 'Created a thread and sent a message to ' : 'Sent a message to '}
        <ThreadTitle thread={thread} />
      </span>
    </div>
  )
}

/** What other conversations sent into this one. */
export function ThreadMessages({ messages }: { messages: readonly ThreadMessage[] }) {
  return messages.map((message, index) => <ThreadMessageEntry key={index} message={message} />)
}

function ThreadMessageEntry({ message }: { message: ThreadMessage }) {
  const { kind, summary, body } = message
  const [isOpen, setIsOpen] = useState(false)
  const hasSummary = summary !== undefined && !isBlank(summary)
  const hasBody = body !== undefined && !isBlank(body)
  const head = (
    <>
      <Icon icon={iconRegistry.MessagesSquare} size="sm" />
      <span className="max-w-3/4 shrink-0 truncate">
        {kind === 'report' ? 'Report from ' : 'Message from '}
        <ThreadTitle thread={message} />
      </span>
    </>
  )
  if (!hasBody || !hasSummary)
    return <Line head={head}>{hasSummary && <span className="truncate">· {summary}</span>}</Line>
  return (
    <CollapsibleRoot open={isOpen} onOpenChange={setIsOpen} className="w-full min-w-0">
      <Line head={head}>
        <CollapsibleTrigger variant="inline" chevron className="min-w-0 text-ui-compact">
          <span className="truncate">· {summary}</span>
        </CollapsibleTrigger>
      </Line>
      <CollapsiblePanel timing="transcript">
        <TranscriptMarkdown text={body} className="py-1" />
      </CollapsiblePanel>
    </CollapsibleRoot>
  )
}

function Line({ head, children }: { head: ReactNode; children: ReactNode }) {
  return (
    <div className={line}>
      {head}
      {children}
    </div>
  )
}

function ThreadTitle({ thread }: { thread: Partial<ThreadLink> & { readonly title: string } }) {
  const { onOpenThread } = useTranscript()
  if (!thread.href || !onOpenThread) return <span className="text-fg">{thread.title}</span>
  const open = (event: React.MouseEvent) => openThreadLinkClick(event, thread, onOpenThread)
  return (
    <Link href={thread.href} onClick={open} onAuxClick={open}>
      {thread.title}
    </Link>
  )
}
