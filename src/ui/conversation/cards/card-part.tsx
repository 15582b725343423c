import { Component, type ComponentType, type ErrorInfo, type ReactNode, useCallback, useState } from 'react'
import { flushSync } from 'react-dom'
import type { CardKind, DataCardSpec } from '#shared/records/cards/index.ts'
import type { CardPart } from '#shared/records/message-part.ts'
import type { LibraryImageSource } from '#ui/state/api/library-link.ts'
import { drawNearView } from './near-view.ts'
import { WideCard } from './wide-card.tsx'

interface CardViewProps<Spec extends DataCardSpec = DataCardSpec> {
  spec: Spec
  sourceIcon: string | undefined
  onOpenLink: ((url: string) => void) | undefined
  library: LibraryImageSource | undefined
}

type CardViews = { [Kind in CardKind]: ComponentType<CardViewProps<Extract<DataCardSpec, { kind: Kind }>>> }

const loaders: { [Kind in CardKind]: () => Promise<CardViews[Kind]> } = {
  run: async () => (await import('./run/run-card.tsx')).OrletRunCard,
  chart: async () => (await import('./chart/chart-card.tsx')).OrletChartCard,
  funnel: async () => (await import('./funnel/funnel-card.tsx')).OrletFunnelCard,
  diff: async () => (await import('./diff/diff-card.tsx')).OrletDiffCard,
  stacktrace: async () => (await import('./stack-trace/stack-trace-card.tsx')).OrletStackTraceCard,
  records: async () => (await import('./records/records-card.tsx')).OrletRecordsCard,
}

type AnyView = ComponentType<CardViewProps>
const views = new Map<CardKind, AnyView>()

async function loadView(kind: CardKind): Promise<void> {
  views.set(kind, (await loaders[kind]()) as AnyView)
}

export interface DataCardPartProps {
  part: CardPart
  /** What the card says in a text. It stands in for the card until that is there. */
  summary: ReactNode
  onOpenLink?: ((url: string) => void) | undefined
  library?: LibraryImageSource | undefined
}

/** A data card of a message. Its view is loaded and drawn when the reader comes near it. */
export function DataCardPart({ part, summary, onOpenLink, library }: DataCardPartProps) {
  const { kind, spec, source_icon_url } = part
  const [View, setView] = useState<AnyView | null>(null)
  const ref = useCallback(
    (element: HTMLElement | null) =>
      element
        ? drawNearView(element, {
            isReady: () => views.has(kind),
            load: () => loadView(kind),
            draw: () => flushSync(() => setView(() => views.get(kind) ?? null)),
          })
        : undefined,
    [kind],
  )
  if (!View) return <div ref={ref}>{summary}</div>
  const card = <View spec={spec} sourceIcon={source_icon_url} onOpenLink={onOpenLink} library={library} />
  return (
    <CardBoundary fallback={summary}>
      {spec.kind === 'records' && spec.width === 'full' ? <WideCard>{card}</WideCard> : card}
    </CardBoundary>
  )
}

/** A card that fails leaves its summary, and the conversation as it is. */
class CardBoundary extends Component<{ fallback: ReactNode; children: ReactNode }, { hasFailed: boolean }> {
  override state = { hasFailed: false }

  static getDerivedStateFromError() {
    return { hasFailed: true }
  }

  override componentDidCatch(error: unknown, { componentStack }: ErrorInfo) {
    console.error('A card failed', error, componentStack)
  }

  override render() {
    return this.state.hasFailed ? this.props.fallback : this.props.children
  }
}
