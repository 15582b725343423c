import type { ReactNode } from 'react'
import { CollapsiblePanel, CollapsibleRoot, CollapsibleTrigger } from '#ui/base/kit/collapsible.tsx'
import { mergeClassNames } from '#ui/base/kit/core/merge-class-names.ts'
import { focusOutlineInside } from '#ui/base/kit/core/states.ts'
import { Icon } from '#ui/base/kit/icon.tsx'
import { ChevronRight } from '#ui/base/kit/icons/registry.ts'
import { Text } from '#ui/base/kit/text.tsx'
import type { ThreadStatus } from './status.tsx'

const line = 'flex h-7 w-full items-center gap-2 px-2'

const Count = ({ children }: { children: ReactNode }) => (
  <span className="font-normal text-fg-subtle tabular-nums"> {children}</span>
)

/** Names a group of threads. */
export function GroupHead({ label, icon, tone, count }: ThreadStatus & { count: ReactNode }) {
  return (
    <Text as="h3" size="sm" weight="medium" tone={tone} className={mergeClassNames(line, 'mt-1')}>
      {icon}
      <span>
        {label}
        <Count>{count}</Count>
      </span>
    </Text>
  )
}

export interface FoldProps {
  id: string
  title: string
  count: number
  isOpen: boolean
  onOpenChange: (isOpen: boolean) => void
  children: ReactNode
}

/** Threads that are out of the way until somebody asks for them. */
export function Fold({ id, title, count, isOpen, onOpenChange, children }: FoldProps) {
  return (
    <CollapsibleRoot open={isOpen} onOpenChange={onOpenChange}>
      <h3>
        <CollapsibleTrigger
          variant="plain"
          id={id}
          className={mergeClassNames(
            line,
            'group/trigger cursor-pointer rounded-md text-ui-sm font-medium text-fg-muted hover:text-fg',
            focusOutlineInside,
          )}
        >
          <Icon
            icon={ChevronRight}
            size="xs"
            className="mx-px transition-[rotate] duration-200 ease-ui-out group-data-panel-open/trigger:rotate-90 motion-reduce:transition-none"
          />
          <span>
            {title}
            <Count>{count}</Count>
          </span>
        </CollapsibleTrigger>
      </h3>
      <CollapsiblePanel>{children}</CollapsiblePanel>
    </CollapsibleRoot>
  )
}
