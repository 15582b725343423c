import { dequal } from 'dequal/lite'
import { useEffect, useMemo, useRef, useState } from 'react'
import { mainConversation } from '#shared/keys.ts'
import { mergeClassNames } from '#ui/base/kit/core/merge-class-names.ts'
import { Link } from '#ui/base/kit/link.tsx'
import { ScrollArea } from '#ui/base/kit/scroll-area.tsx'
import { AgentMarkdown } from '#ui/conversation/markdown/agent-markdown.tsx'
import { useMission } from '../mission-context.ts'
import { followMissionCard } from './card-poller.ts'
import type { CardCheck, MissionCard } from './mission-card.ts'

export interface MissionCardSummaryProps {
  agentId: string
  threadId?: string | undefined
  /** Names the region. */
  label: string
  /** Stands there until the service has written a card. */
  fallback: string
  className?: string | undefined
}

/**
 * What matters in a conversation right now. Give it a `key` that changes with the conversation, so that a new reply
 * starts it anew.
 */
export function MissionCardSummary({
  agentId,
  threadId = mainConversation,
  label,
  fallback,
  className,
}: MissionCardSummaryProps) {
  const { loadCard } = useMission()
  const place = useRef<HTMLDivElement>(null)
  const [isInView, setIsInView] = useState(false)
  const [card, setCard] = useState<MissionCard | null>(null)

  useEffect(() => {
    const observer = new IntersectionObserver((entries) => setIsInView(entries.at(-1)!.isIntersecting))
    observer.observe(place.current!)
    return () => observer.disconnect()
  }, [])

  useEffect(() => {
    if (!isInView) return
    return followMissionCard(loadCard, agentId, threadId, (next) =>
      setCard((known) => (dequal(known, next) ? known : next)),
    )
  }, [isInView, loadCard, agentId, threadId])

  return (
    <div ref={place} data-summary-region className={mergeClassNames('min-h-0', className)}>
      <ScrollArea
        fade="both"
        fadeLength="md"
        autoHide
        className="h-full"
        viewportProps={{ role: 'region', 'aria-label': label, tabIndex: 0 }}
        viewportClassName="select-text"
      >
        {card ? <CardContent card={card} agentId={agentId} /> : <Markdown text={fallback} agentId={agentId} />}
      </ScrollArea>
    </div>
  )
}

function Markdown({ text, agentId }: { text: string; agentId: string }) {
  const { libraryOf, openLink } = useMission()
  const libraryImages = useMemo(() => libraryOf(agentId), [libraryOf, agentId])
  return <AgentMarkdown text={text} onOpenLink={openLink} libraryImages={libraryImages} />
}

function CardContent({ card, agentId }: { card: MissionCard; agentId: string }) {
  const { openLink } = useMission()
  const { type, text, actions, checks, image, link } = card
  if (type === 'none') return null
  return (
    <div className="flex flex-col gap-3 text-[length:inherit] leading-[inherit]">
      {text && (
        <p dir="auto" className="m-0 wrap-anywhere whitespace-pre-line">
          {text}
        </p>
      )}
      {actions.length > 0 && (
        <ul aria-label="Actions" className="m-0 flex list-none flex-col gap-1 p-0">
          {actions.map((action, index) => (
            <li key={index} dir="auto" className="flex gap-2.5 wrap-anywhere">
              <span className="text-fg-subtle">□</span> {action}
            </li>
          ))}
        </ul>
      )}
      {checks.length > 0 && (
        <ul aria-label="Checks" className="m-0 flex list-none flex-col gap-1 p-0">
          {checks.map((check, index) => (
            <li key={index} className="flex flex-wrap gap-x-2.5 wrap-anywhere">
              <CheckState state={check.state} /> <span dir="auto">{check.label}</span>
            </li>
          ))}
        </ul>
      )}
      {image && <Markdown text={image} agentId={agentId} />}
      {link && (
        <Link
          external
          href={link.url}
          onClick={(event) => {
            event.preventDefault()
            openLink(link.url)
          }}
          className={mergeClassNames('self-start wrap-anywhere', type === 'diff/link' && 'font-medium')}
        >
          {link.label}
        </Link>
      )}
    </div>
  )
}

function CheckState({ state }: Pick<CardCheck, 'state'>) {
  if (state === 'passed') return <span className="text-tone-success">✓ passed</span>
  if (state === 'failed') return <span className="text-tone-danger">! failed</span>
  return <span className="font-medium">· {state.replaceAll('_', ' ')}</span>
}
