import type { ReactNode } from 'react'
import { IconButton } from '#ui/base/kit/button.tsx'
import { mergeClassNames } from '#ui/base/kit/core/merge-class-names.ts'
import { Icon } from '#ui/base/kit/icon.tsx'
import { ArrowLeft, SquareLock } from '#ui/base/kit/icons/registry.ts'
import { Text, VisuallyHidden } from '#ui/base/kit/text.tsx'
import { Badge } from '#ui/base/kit/badge.tsx'
import { PanelRow } from '#ui/base/common/panel-row.tsx'
import { setupSections, type SetupView, setupViews } from './setup-views.ts'

/** What the list says about one view. */
export interface SetupRowInfo {
  /** Replaces the title of the view. */
  readonly title?: string
  readonly state?: string | undefined
  /** A few words about what the person should do there. */
  readonly attention?: string | null
  /** The view needs a cloud agent. */
  readonly locked?: boolean
}

export type SetupRows = { readonly [View in SetupView]?: SetupRowInfo }

const fade = 'transition-[opacity,translate] duration-200 ease-ui-out motion-reduce:transition-none starting:opacity-0'

/** How the list and its views come in. */
export const setupViewTransitions = {
  fade,
  forward: `${fade} starting:translate-x-4`,
  back: `${fade} starting:-translate-x-4`,
}

const rowElementId = (listId: string, view: SetupView) => `${listId}-setup-${view}`

export interface SetupSectionListProps {
  id: string
  /** A view without an entry has no row. */
  rows: SetupRows
  /** A view was closed just now. */
  returned?: boolean
  onOpen: (view: SetupView) => void
  /** Stands after the sections. */
  children?: ReactNode
}

export function SetupSectionList({ id, rows, returned = false, onOpen, children }: SetupSectionListProps) {
  return (
    <div className={mergeClassNames('@container flex flex-col', setupViewTransitions[returned ? 'back' : 'fade'])}>
      {setupSections.map(({ title, views }) => {
        const offered = views.filter((view) => rows[view])
        if (offered.length === 0) return null
        return (
          <section key={title} aria-label={title}>
            <Text as="h3" size="sm" tone="subtle" className="px-2 pt-3 pb-1">
              {title}
            </Text>
            {offered.map((view) => (
              <SetupRow
                key={view}
                id={rowElementId(id, view)}
                view={view}
                row={rows[view]!}
                onOpen={() => onOpen(view)}
              />
            ))}
          </section>
        )
      })}
      {children}
    </div>
  )
}

function SetupRow({ id, view, row, onOpen }: { id: string; view: SetupView; row: SetupRowInfo; onOpen: () => void }) {
  const { title, icon } = setupViews[view]
  return (
    <PanelRow
      id={id}
      icon={icon}
      title={row.title ?? title}
      trailing={
        <>
          {row.locked ? (
            <>
              <Icon icon={SquareLock} size="sm" tone="muted" />
              <VisuallyHidden>Requires a cloud agent</VisuallyHidden>
            </>
          ) : (
            row.attention && (
              <Badge tone="warning" size="sm">
                {row.attention}
              </Badge>
            )
          )}
          {row.state && (
            <Text
              as="span"
              size="sm"
              tone="muted"
              truncate
              dir="auto"
              title={row.state}
              className="max-w-[calc(100cqi-12.5rem)]"
            >
              {row.state}
            </Text>
          )}
        </>
      }
      onOpen={onOpen}
    />
  )
}

export interface SetupViewHeaderProps {
  title: string
  actions?: ReactNode
  takesFocus?: boolean
  onBack: () => void
}

export function SetupViewHeader({ title, actions, takesFocus = true, onBack }: SetupViewHeaderProps) {
  return (
    <div className="-ms-2 flex min-w-0 items-center gap-2 pt-1">
      <IconButton
        icon={ArrowLeft}
        label="Back to Setup"
        size="compact"
        autoFocus={takesFocus}
        data-setup-back
        onClick={onBack}
      />
      <Text as="h2" weight="medium" truncate title={title} className="min-w-0 flex-1">
        {title}
      </Text>
      {actions}
    </div>
  )
}

/** The list may need some frames until it is laid out. */
export function focusSetupRow(listId: string, view: SetupView, triesLeft = 6): void {
  requestAnimationFrame(() => {
    const row = document.getElementById(rowElementId(listId, view))
    if (row?.getClientRects().length) row.focus()
    else if (triesLeft > 1) focusSetupRow(listId, view, triesLeft - 1)
  })
}
