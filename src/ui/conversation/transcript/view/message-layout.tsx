import type { ComponentProps, ReactNode } from 'react'
import { mergeClassNames } from '#ui/base/kit/core/merge-class-names.ts'
import type { PartProps } from '#ui/base/kit/core/part-props.ts'
import { Text } from '#ui/base/kit/text.tsx'

/** One message: its parts below each other, at the side of who says it. */
export function Message({
  align = 'start',
  className,
  ...props
}: ComponentProps<'article'> & { align?: 'start' | 'end' }) {
  return (
    <article
      data-align={align}
      {...props}
      className={mergeClassNames('flex min-w-0 flex-col', align === 'end' ? 'items-end' : 'items-start', className)}
    />
  )
}

/** What is said, one part below the other. */
export function MessageContent({ className, ...props }: PartProps<'div'>) {
  return <div {...props} className={mergeClassNames('flex w-full min-w-0 flex-col gap-3', className)} />
}

/** The name above a message, by which those who listen jump from one to the next. */
export function MessageHeader({ title, children }: { title?: string | undefined; children: ReactNode }) {
  return (
    <Text as="h2" weight="medium" title={title} className="flex max-w-full min-w-0 items-center gap-1.5">
      {children}
    </Text>
  )
}

/** A line about a message, such as that it waits. */
export function MessageStatus({ children }: { children: ReactNode }) {
  return (
    <Text as="div" size="sm" tone="subtle">
      {children}
    </Text>
  )
}
