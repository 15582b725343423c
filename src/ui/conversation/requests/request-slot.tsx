import type { ReactNode } from 'react'
import { lateComponent } from '#ui/base/common/late-component.tsx'
import { FallbackBoundary } from '#ui/base/kit/fallback-boundary.tsx'
import type { InteractionPart } from '#shared/records/message-part.ts'
import { useSoughtPlace } from '../transcript/view/use-sought-place.ts'
import { type RequestSlotProps, RequestSummary } from './request-host.tsx'

const InteractionCard = lateComponent(async () => (await import('./request-card.tsx')).InteractionCard)

/** The place of a request in a conversation. What it is about stands there at once. */
export function InteractionCardSlot(props: RequestSlotProps) {
  const place = useSoughtPlace(props.requestId)
  const summary = <RequestSummary text={props.summary} />
  return (
    <div ref={place} data-slot="request" className="grid w-full gap-3">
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
