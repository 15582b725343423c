import { createContext, use, type ReactNode } from 'react'
import { Inline, Stack } from '#ui/base/kit/layout.tsx'
import { Text } from '#ui/base/kit/text.tsx'

/** How much text the samples hold: what is usual, or more than fits. */
export type ContentAmount = 'usual' | 'much'

export const ContentAmountContext = createContext<ContentAmount>('usual')

const texts = {
  usual: {
    label: 'Ledger',
    title: 'Match refunds',
    sentence: 'Every refund is matched with a line of the bank statement.',
  },
  much: {
    label: 'Ledger and its unusually long working name that no row can hold',
    title: 'Match every refund of the last four quarters with the bank statements of all seven accounts',
    sentence:
      'Every refund is matched with a line of the bank statement. When none fits, the agent asks before it guesses, and it keeps the question open until somebody answers, even when that takes a week or two.',
  },
}

export const useTexts = () => texts[use(ContentAmountContext)]

export function Family({ id, title, children }: { id: string; title: string; children: ReactNode }) {
  return (
    <Stack
      as="section"
      id={id}
      gap="xl"
      className="scroll-mt-4 border-t border-line-faint pt-8 first:border-0 first:pt-0"
    >
      <Text as="h2" size="title" weight="semibold">
        {title}
      </Text>
      {children}
    </Stack>
  )
}

interface SamplesProps {
  name: string
  stacked?: boolean
  align?: 'start' | 'center'
  children: ReactNode
}

/** A line of samples under their name. */
export function Samples({ name, stacked, align = 'center', children }: SamplesProps) {
  return (
    <Stack gap="md">
      <Text as="h3" size="sm" tone="subtle">
        {name}
      </Text>
      {stacked ? (
        <Stack gap="md">{children}</Stack>
      ) : (
        <Inline gap="xl" wrap align={align}>
          {children}
        </Inline>
      )}
    </Stack>
  )
}

/** A column as wide as a side panel, for what fills the width that it gets. */
export function Column({ width = 320, children }: { width?: number; children: ReactNode }) {
  return (
    <Stack gap="md" style={{ width, maxWidth: '100%' }}>
      {children}
    </Stack>
  )
}
