import { type KeyboardEvent, useCallback, useDeferredValue, useLayoutEffect, useRef, useState } from 'react'
import { keepFocusInside } from '#ui/base/common/keep-focus.ts'
import { prefersReducedMotion } from '#ui/base/common/page-attention.ts'
import { SegmentedControl } from '#ui/base/kit/segmented-control.tsx'
import { iconRegistry } from '#ui/base/kit/icons/registry.ts'
import { ScrollArea } from '#ui/base/kit/scroll-area.tsx'
import { ScreenFrame } from '../chrome/screen-frame.tsx'
import { MissionAgentList } from './agent-list.tsx'
import type { AttentionBucket, AttentionItem } from './attention.ts'
import { ClearDeck, EmptyBucket, NoAgents } from './clear-deck.tsx'
import { chooseCard, currentIndex, firstCard, itemsOf, leaveCard, moveDeck } from './deck.ts'
import { DeckStage } from './deck-stage.tsx'
import type { AttentionDigest } from './digest.ts'
import type { InboxSummary } from './inbox-summary.ts'
import { AgentMapHost } from './map/agent-map-host.tsx'
import { Overview } from './overview.tsx'
import { ActivityRadar } from './radar/activity-radar.tsx'
import type { RadarLane } from './radar/lanes.ts'
import { type TriageCommands, triageCommandFor } from './triage-keys.ts'

export interface MissionControlViewProps {
  digest: AttentionDigest
  lanes: readonly RadarLane[]
  briefing: InboxSummary
  onOpen: (agentId: string) => void
  onOpenThread: (agentId: string, threadId: string) => void
  onMarkSeen: (item: AttentionItem, isOpened: boolean) => void
  onClose: () => void
}

type View = 'triage' | 'map'

const views = [
  { value: 'triage', label: 'Triage' },
  { value: 'map', label: 'Map' },
] as const

const agentMap = '[aria-roledescription="map"]'

export function MissionControlView({
  digest,
  lanes,
  briefing,
  onOpen,
  onOpenThread,
  onMarkSeen,
  onClose,
}: MissionControlViewProps) {
  const section = useRef<HTMLElement>(null)
  const stage = useRef<HTMLDivElement>(null)
  const [view, setView] = useState<View>('triage')
  const [deck, setDeck] = useState(() => firstCard('needs_you'))
  const cards = itemsOf(digest, deck.filter)
  const index = currentIndex(deck, cards)
  const current = cards[index]
  // Whoever reads a card, or is about to answer it, keeps it when another agent comes before it.
  if (current && current.agentId !== deck.agentId) setDeck({ ...deck, agentId: current.agentId, index })
  const isClear = !current && deck.filter === 'needs_you'
  // The card comes first, and what lies below it a moment later.
  const shownLanes = useDeferredValue<readonly RadarLane[] | null>(lanes, null)

  useLayoutEffect(() => {
    section.current?.focus({ preventScroll: true })
    // A card may also go by itself, with the button that has the focus.
    return keepFocusInside(section.current)
  }, [])

  /** What goes takes the focus of its buttons along, and the keys would be lost. */
  const refocus = () =>
    requestAnimationFrame(() => {
      if (!section.current?.contains(document.activeElement)) section.current?.focus({ preventScroll: true })
    })

  const move = (step: 1 | -1) => {
    setDeck(moveDeck(deck, cards, step))
    refocus()
  }
  const markSeen = () => {
    if (current?.bucket !== 'needs_you') return
    setDeck(leaveCard(deck, cards))
    onMarkSeen(current, false)
    refocus()
  }
  const open = () => {
    if (!current) return
    if (current.bucket === 'needs_you') {
      setDeck(leaveCard(deck, cards))
      onMarkSeen(current, true)
    }
    onOpen(current.agentId)
  }
  const show = (bucket: AttentionBucket, isByMouse = false) => {
    setDeck(firstCard(bucket))
    // Whoever chose with the mouse expects the keys to answer the card, not to press the button again.
    if (isByMouse) section.current?.focus({ preventScroll: true })
    else refocus()
  }
  const latest = useRef({ deck, digest })
  useLayoutEffect(() => {
    latest.current = { deck, digest }
  })
  const choose = useCallback(
    (agentId: string) => {
      const next = chooseCard(latest.current.deck, latest.current.digest, agentId)
      if (!next) return onOpen(agentId)
      setDeck(next)
      // As after a choice of a bucket: Enter opens the card, and does not press the row again.
      if (!document.activeElement?.matches(':focus-visible')) section.current?.focus({ preventScroll: true })
      stage.current?.scrollIntoView({ block: 'nearest', behavior: prefersReducedMotion() ? 'instant' : 'smooth' })
    },
    [onOpen],
  )
  const showView = (next: View) => {
    setView(next)
    refocus()
  }

  const toggleMap = () => {
    showView(view === 'map' ? 'triage' : 'map')
    // Whoever came by a key also moves the map by keys.
    requestAnimationFrame(() => section.current?.querySelector<HTMLElement>(agentMap)?.focus({ preventScroll: true }))
  }

  const commands: TriageCommands = {
    close: onClose,
    toggleMap,
    ...(view === 'triage' && {
      next: () => move(1),
      previous: () => move(-1),
      ...(current && { open }),
      ...(current?.bucket === 'needs_you' && { markSeen }),
    }),
  }
  const onKeyDown = (event: KeyboardEvent<HTMLElement>) => {
    const command = triageCommandFor(event, commands)
    if (!command) return
    event.preventDefault()
    command()
  }

  return (
    <ScreenFrame
      ref={section}
      title="Mission Control"
      icon={iconRegistry.MissionControl}
      hint="Last 24 hours"
      actions={<SegmentedControl size="sm" aria-label="View" options={views} value={view} onValueChange={showView} />}
      onClose={onClose}
      onKeyDown={onKeyDown}
    >
      {view === 'map' && digest.items.length === 0 ? (
        <NoAgents />
      ) : view === 'map' ? (
        <AgentMapHost digest={digest} onOpenAgent={onOpen} onOpenThread={onOpenThread} />
      ) : (
        <ScrollArea fade="end" autoHide className="flex-1" contentClassName="px-4 pt-3 pb-8 @min-[48rem]/screen:px-8">
          <div className="mx-auto flex max-w-page flex-col gap-6">
            <div className="grid gap-6 @min-[48rem]/screen:grid-cols-[16rem_minmax(0,1fr)] @min-[60rem]/screen:gap-10">
              <Overview
                counts={digest.counts}
                filter={deck.filter}
                onFilter={show}
                briefing={isClear ? null : briefing}
              />
              <div ref={stage} className="flex flex-col @min-[48rem]/screen:min-h-118">
                {current ? (
                  <DeckStage
                    item={current}
                    index={index}
                    count={cards.length}
                    direction={deck.direction}
                    now={digest.generatedAt}
                    onOpen={open}
                    onNext={() => move(1)}
                    onMarkSeen={current.bucket === 'needs_you' ? markSeen : undefined}
                  />
                ) : isClear ? (
                  <ClearDeck digest={digest} briefing={briefing} onOpen={onOpen} onShow={show} />
                ) : (
                  <EmptyBucket bucket={deck.filter} />
                )}
              </div>
            </div>
            {digest.items.length > 0 && shownLanes && (
              <>
                <ActivityRadar
                  lanes={shownLanes}
                  generatedAt={digest.generatedAt}
                  windowHours={digest.windowHours}
                  currentId={current?.agentId ?? null}
                  onChoose={choose}
                />
                <MissionAgentList digest={digest} currentId={current?.agentId ?? null} onChoose={choose} />
              </>
            )}
          </div>
        </ScrollArea>
      )}
    </ScreenFrame>
  )
}
