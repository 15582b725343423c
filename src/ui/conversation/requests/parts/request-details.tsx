import type { ReactNode } from 'react'
import type { Interaction } from '#shared/records/interaction.ts'
import { CollapsiblePanel, CollapsibleRoot, CollapsibleTrigger } from '#ui/base/kit/collapsible.tsx'
import { FoldChevron } from '../../cards/frame/card-fold.tsx'
import { RequestTerms } from './request-terms.tsx'

const code = (text: string | undefined) => text && <code className="card-mono">{text}</code>

/** What few people need: it folds out at the end of a card. */
export function AgentRequestDetails({
  interaction: { id, response },
  terms,
  children,
}: {
  interaction: Interaction
  /** Stand before the ids of the request. */
  terms?: Readonly<Record<string, string | undefined>>
  children?: ReactNode
}) {
  const ids = { ...terms, Request: id, Receipt: response?.receipt_id }
  return (
    <CollapsibleRoot>
      <CollapsibleTrigger variant="plain" className="request-details-trigger">
        Details
        <FoldChevron />
      </CollapsibleTrigger>
      <CollapsiblePanel timing="transcript">
        <div className="request-details">
          {children}
          <h4>Technical details</h4>
          <RequestTerms terms={Object.fromEntries(Object.entries(ids).map(([name, value]) => [name, code(value)]))} />
        </div>
      </CollapsiblePanel>
    </CollapsibleRoot>
  )
}
