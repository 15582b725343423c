import type { ReactNode } from 'react'
import { lateComponent } from '#ui/base/common/late-component.tsx'
import { FallbackBoundary } from '#ui/base/kit/fallback-boundary.tsx'
import type { InteractionResults } from '#shared/records/interaction-response.ts'
import type { InteractionPart } from '#shared/records/message-part.ts'
import type { ReadableStore } from '#shared/snapshot-store.ts'
import type { LibraryImageSource } from '#ui/state/api/library-link.ts'
import type { InteractionStore } from './store/types.ts'

const InteractionCard = lateComponent(async () => (await import('./request-card.tsx')).InteractionCard)

/** What the pane of a conversation does for its requests. It stays the same for as long as the pane is there. */
export interface RequestHost {
  /** Null until the code behind it is there. */
  readonly store: ReadableStore<InteractionStore | null>
  /** Gets the address of a sign-in page and opens it, if the same person is still signed in. */
  authorizeConnection(getAddress: () => Promise<string | null>): Promise<void>
  /** Takes the person to where they write to the agent. */
  readonly writeMessage?: (() => void) | undefined
  readonly renderOstrelRun?: (
    run: InteractionResults['ostrel_run'],
    onOpenLink: RequestSlotProps['onOpenLink'],
  ) => ReactNode
}

export interface RequestSlotProps {
  /** Without one, the request can only be read about. */
  host: RequestHost | null
  requestId: string
  summary: string
  isHistorical?: boolean | undefined
  onOpenLink?: ((url: string) => void) | undefined
  library?: LibraryImageSource | undefined
}

/** The place of a request in a conversation. What it is about stands there at once. */
export function InteractionCardSlot(props: RequestSlotProps) {
  const summary = <RequestSummary text={props.summary} />
  return (
    <div data-slot="request" className="grid w-full gap-3">
      <FallbackBoundary subject={props.requestId} fallback={summary}>
        <InteractionCard {...props} fallback={summary} />
      </FallbackBoundary>
    </div>
  )
}

/** For a conversation that is over. What was asked there is not answered here. */
export const renderPastRequest = ({ part }: { readonly part: InteractionPart }): ReactNode => (
  <InteractionCardSlot host={null} requestId={part.request_id} summary={part.summary} isHistorical />
)

export function RequestSummary({ text }: { text: string }) {
  return (
    <p className="rounded-xl border border-line bg-raised px-4 py-3 text-ui-compact font-medium text-pretty wrap-anywhere">
      {text}
    </p>
  )
}
