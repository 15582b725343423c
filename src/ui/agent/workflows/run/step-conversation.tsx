import { lazy, Suspense, useState } from 'react'
import { Collapsible } from '#ui/base/kit/collapsible.tsx'
import { Skeleton } from '#ui/base/kit/skeleton.tsx'
import type { StepConversationProps } from './step-transcript.tsx'

const StepTranscript = lazy(async () => ({ default: (await import('./step-transcript.tsx')).StepTranscript }))

/** What an agent said while it did a step. */
export function StepConversation(props: StepConversationProps) {
  const [isOpen, setIsOpen] = useState(false)
  return (
    <Collapsible.Root open={isOpen} onOpenChange={setIsOpen}>
      <Collapsible.Trigger variant="inline" className="flex h-7 gap-1.5 text-ui-compact">
        <Collapsible.Chevron />
        {isOpen ? 'Hide conversation' : 'Show conversation'}
      </Collapsible.Trigger>
      <Collapsible.Panel>
        <Suspense fallback={<Skeleton shape="block" height={96} />}>
          <StepTranscript {...props} />
        </Suspense>
      </Collapsible.Panel>
    </Collapsible.Root>
  )
}
