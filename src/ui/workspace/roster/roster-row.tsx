import { type ComponentProps, type ReactNode, useId } from 'react'
import { AgentAvatar, type AvatarAgent } from '#ui/base/avatars/agent-avatar.tsx'
import { Badge } from '#ui/base/kit/badge.tsx'
import { mergeClassNames } from '#ui/base/kit/core/merge-class-names.ts'
import { Icon } from '#ui/base/kit/icon.tsx'
import { iconRegistry } from '#ui/base/kit/icons/registry.ts'
import { VisuallyHidden } from '#ui/base/kit/text.tsx'
import { WrittenText } from '#ui/base/kit/written-text.tsx'
import { DraftIcon } from './draft-icon.ts'
import type { UnsentWords } from './live-marks.ts'

/** What makes an element of the roster a row; the rename field takes the same place. */
export const rosterRowClasses =
  'relative flex h-13 w-full items-center gap-3 rounded-lg px-2.5 text-start text-rail-fg group-data-collapsed/navigation:w-13 group-data-collapsed/navigation:justify-center group-data-collapsed/navigation:px-0'

const unsentTitles = { draft: 'Unsent draft', message: 'Message not sent yet' }

export interface AgentRosterRowProps extends Omit<ComponentProps<'button'>, 'name' | 'children'> {
  agent: AvatarAgent & { readonly name: string }
  selected?: boolean
  visibility?: 'private' | 'organization' | undefined
  unread?: boolean
  unsent?: UnsentWords | null
  isControllingComputer?: boolean
  /** The second line. */
  children?: ReactNode
  /** Its text while nothing is known to run. */
  restText?: string
}

export function AgentRosterRow({
  agent,
  selected = false,
  visibility,
  unread = false,
  unsent = null,
  isControllingComputer = false,
  className,
  children,
  restText = '',
  ...props
}: AgentRosterRowProps) {
  const detailsId = useId()
  const isAway = agent.status != null && agent.status !== 'active'
  return (
    <button
      type="button"
      data-slot="agent-roster-row"
      aria-current={selected ? 'page' : undefined}
      {...props}
      aria-describedby={[detailsId, props['aria-describedby']].filter(Boolean).join(' ')}
      className={mergeClassNames(
        rosterRowClasses,
        'cursor-pointer bg-(--row-fill) outline-none select-none [--row-fill:transparent] hover:[--row-fill:var(--sidebar-row-hover)] aria-[current=page]:[--row-fill:var(--sidebar-row-selected)]',
        'transition-[background-color] duration-hover ease-ui-out focus-visible:outline-2 focus-visible:-outline-offset-2 focus-visible:outline-focus focus-visible:outline-solid motion-reduce:transition-none',
        className,
      )}
    >
      <span className="relative size-8 shrink-0">
        <AgentAvatar agent={agent} playful />
        {visibility === 'private' && (
          <span
            title="Private"
            className="absolute -end-1 -bottom-1 grid size-4 place-items-center rounded-full bg-rail text-fg-muted group-data-collapsed/navigation:hidden in-aria-[current=page]:bg-(--sidebar-row-selected)"
          >
            <Icon icon={iconRegistry.Lock} size="xs" />
          </span>
        )}
        {unread && (
          <UnreadDot className="absolute -end-0.5 -bottom-0.5 hidden ring-2 ring-rail group-data-collapsed/navigation:block" />
        )}
      </span>
      <span className="flex min-w-0 flex-1 flex-col group-data-collapsed/navigation:sr-only">
        <span className="flex h-5 items-center gap-1.5">
          <WrittenText className={mergeClassNames('flex-1 font-medium', isAway && 'text-fg-muted')}>
            {agent.name}
          </WrittenText>
          {unsent && (
            <span title={unsentTitles[unsent]} className="text-fg-muted">
              <Icon icon={unsent === 'draft' ? DraftIcon : iconRegistry.Clock} size="sm" />
            </span>
          )}
          {unread && <UnreadDot />}
        </span>
        <span id={detailsId} className="flex h-4 min-w-0 items-center gap-1 text-ui-sm text-fg-muted">
          {visibility && <VisuallyHidden>{visibility === 'private' ? 'Private' : 'Team'}</VisuallyHidden>}
          {unsent && <VisuallyHidden>{unsentTitles[unsent]}</VisuallyHidden>}
          {isControllingComputer ? (
            <Badge data-at-rest={restText} tone="info" size="sm">
              Controlling computer
            </Badge>
          ) : (
            children
          )}
        </span>
      </span>
    </button>
  )
}

const UnreadDot = ({ className }: { className?: string }) => (
  <span
    title="Unread updates"
    className={mergeClassNames('size-2 shrink-0 rounded-full bg-unread forced-color-adjust-none', className)}
  />
)
