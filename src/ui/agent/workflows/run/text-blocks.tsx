import type { ReactNode } from 'react'
import { Collapsible } from '#ui/base/kit/collapsible.tsx'
import { FailureText, Text } from '#ui/base/kit/text.tsx'
import '../workflows.css'

/** Output and commands: wraps, and scrolls when it is long. */
export function CodeBlock({ text }: { text: string }) {
  return (
    <pre
      // It scrolls, so the keyboard has to reach it.
      tabIndex={0}
      className="m-0 max-h-60 overflow-y-auto rounded-lg bg-(--agents-workflow-code) px-3 py-2 font-mono text-ui-sm wrap-anywhere whitespace-pre-wrap text-(--agents-workflow-code-fg) focus-visible:outline-2 focus-visible:outline-focus"
    >
      {text}
    </pre>
  )
}

export const WrappedParagraph = ({ text }: { text: string }) => (
  <Text as="p" breakWords className="text-ui-compact whitespace-pre-wrap">
    {text}
  </Text>
)

export const ErrorBlock = ({ text }: { text: string }) => (
  <Text as="p" mono size="sm" tone="danger" breakWords className="whitespace-pre-wrap">
    {text}
  </Text>
)

/** Says why something that the person did has failed. */
export const FailureLine = ({ text }: { text: string | null }) => (
  <FailureText className="text-ui-compact">{text}</FailureText>
)

/** Something that few people want to read. */
export function Fold({ label, children }: { label: string; children: ReactNode }) {
  return (
    <Collapsible.Root>
      <Collapsible.Trigger variant="inline" className="flex h-7 gap-1.5 text-ui-compact">
        <Collapsible.Chevron />
        {label}
      </Collapsible.Trigger>
      <Collapsible.Panel>{children}</Collapsible.Panel>
    </Collapsible.Root>
  )
}
