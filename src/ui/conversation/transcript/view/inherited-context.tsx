import { useMemo, useState } from 'react'
import { Button } from '#ui/base/kit/button.tsx'
import { CollapsibleChevron, CollapsiblePanel, CollapsibleRoot, CollapsibleTrigger } from '#ui/base/kit/collapsible.tsx'
import type { PresentedMessage } from '#ui/state/conversation/types.ts'
import { TranscriptBlock } from './transcript-block.tsx'
import { type RequestPlace, TranscriptContext, useTranscript } from './transcript-context.ts'
import { useTranscriptRows } from './use-transcript-rows.ts'

/** What was said in the conversation that this one began from. */
export function InheritedContext({ messages }: { messages: readonly PresentedMessage[] }) {
  const [isOpen, setIsOpen] = useState(false)
  return (
    <CollapsibleRoot open={isOpen} onOpenChange={setIsOpen} className="py-2">
      <CollapsibleTrigger render={<Button variant="ghost" size="compact" className="mx-auto flex" />}>
        Started from parent conversation
        <CollapsibleChevron />
      </CollapsibleTrigger>
      <CollapsiblePanel timing="transcript">
        <InheritedRows messages={messages} />
      </CollapsiblePanel>
    </CollapsibleRoot>
  )
}

function InheritedRows({ messages }: { messages: readonly PresentedMessage[] }) {
  const blocks = useTranscriptRows({ messages, isWorking: false, isLoading: false, isDeferring: false })
  const context = useTranscript()
  // All people stand at one side here, so each is named.
  const withNames = useMemo(() => {
    const { renderRequest } = context
    return {
      ...context,
      viewer: null,
      renderRequest: renderRequest && ((place: RequestPlace) => renderRequest({ ...place, isHistorical: true })),
    }
  }, [context])
  return (
    <TranscriptContext value={withNames}>
      <div className="border-b border-line-soft pb-4">
        {blocks.map((block) => (
          <TranscriptBlock key={block.id} block={block} />
        ))}
      </div>
    </TranscriptContext>
  )
}
