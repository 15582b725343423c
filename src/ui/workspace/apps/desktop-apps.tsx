import { type KeyboardEvent, useEffect, useLayoutEffect, useRef, useState } from 'react'
import { isWebUrl } from '#shared/checks.ts'
import { firstGraphemes } from '#shared/graphemes.ts'
import { Button } from '#ui/base/kit/button.tsx'
import { EmptyState } from '#ui/base/kit/empty-state.tsx'
import { iconRegistry } from '#ui/base/kit/icons/registry.ts'
import { ScrollArea } from '#ui/base/kit/scroll-area.tsx'
import { focusComposer } from '#ui/conversation/composer/composer-focus.ts'
import type { TeamApp } from '#ui/state/api/records.ts'
import type { WorkspaceCache } from '#ui/state/cache/types.ts'
import { useRow } from '#ui/state/cache/use-collection.ts'
import { useShell, useWorkspace } from '#ui/state/workspace-context.ts'
import { useBrowserAside } from '../browser/browser-context.ts'
import { ScreenFrame } from '../chrome/screen-frame.tsx'
import { focusAppsButton } from './apps-button.ts'
import { openTeamApp } from './open-team-app.ts'

/** The pages that the agents of the organization published. */
export function DesktopApps() {
  const access = useWorkspace()
  const { workspace } = access
  const aside = useBrowserAside()
  const data = useShell((snapshot) => snapshot.data)
  const organizationId = useShell((snapshot) => snapshot.organizationId)
  const section = useRef<HTMLElement>(null)
  /** Of the pages that "Older apps" led to; the last one is shown. */
  const [cursors, setCursors] = useState<readonly string[]>([])
  useLayoutEffect(() => section.current?.focus({ preventScroll: true }), [])
  if (!data || organizationId === null) return null

  const close = () => {
    workspace.setAppsOpen(false)
    if (!focusAppsButton()) focusComposer()
  }
  const showPage = (next: readonly string[]) => {
    setCursors(next)
    // The button may not be there on the other page.
    section.current?.focus({ preventScroll: true })
  }
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.key !== 'Escape' || event.defaultPrevented) return
    event.preventDefault()
    close()
  }
  return (
    <ScreenFrame ref={section} title="Apps" icon={iconRegistry.LayoutGrid} onClose={close} onKeyDown={onKeyDown}>
      <ScrollArea
        // Each page begins at its top.
        key={cursors.length}
        fade="end"
        autoHide
        className="flex-1"
        contentClassName="mx-auto max-w-page px-5 pt-1 pb-8"
      >
        <p className="m-0 mb-5 text-fg-muted">
          Pages your agents published. Open one to use it or ask its agent for changes.
        </p>
        <AppPage
          data={data}
          cursors={cursors}
          onShow={showPage}
          onOpen={(app) => void openTeamApp(access, aside, app)}
        />
      </ScrollArea>
    </ScreenFrame>
  )
}

interface AppTileProps {
  data: WorkspaceCache
  onOpen: (app: TeamApp) => void
}

interface AppPageProps extends AppTileProps {
  cursors: readonly string[]
  onShow: (cursors: readonly string[]) => void
}

function AppPage({ data, cursors, onShow, onOpen }: AppPageProps) {
  const cursor = cursors.at(-1)
  const pages = data.teamApps(cursor)
  const page = useRow(pages, 'page')?.value
  const { onLineBack } = useWorkspace().api.conversations
  const hasFailed = page?.error !== undefined
  useEffect(
    () => (hasFailed ? onLineBack(() => void pages.utils.refetch().catch(() => undefined)) : undefined),
    [hasFailed, onLineBack, pages],
  )
  if (!page)
    return (
      <p role="status" className="m-0 text-fg-muted">
        Loading apps…
      </p>
    )
  const {
    error,
    items = [],
    nextCursor,
  } = page.error === undefined ? { ...page, error: undefined } : { ...page, nextCursor: null }
  const newer = cursor !== undefined && <Button onClick={() => onShow(cursors.slice(0, -1))}>Newer apps</Button>
  const retry = () => {
    void pages.utils.refetch().catch(() => undefined)
    // The button goes with the error, and the focus would be lost.
    onShow(cursors)
  }
  return (
    <>
      {error !== undefined ? (
        <EmptyState role="alert" title={error} actions={<Button onClick={retry}>Retry</Button>} />
      ) : items.length === 0 && !newer ? (
        <EmptyState
          icon={iconRegistry.LayoutGrid}
          title="No apps yet"
          description="Ask an agent to build and publish a page."
        />
      ) : (
        <ul className="m-0 grid list-none gap-2 p-0 @min-[40rem]/screen:grid-cols-2">
          {items.map((app) => (
            <li key={app.id} className="min-w-0">
              <AppTile data={data} app={app} onOpen={onOpen} />
            </li>
          ))}
        </ul>
      )}
      {(newer || nextCursor) && (
        <nav aria-label="App pages" className="mt-6 flex justify-center gap-2">
          {newer}
          {nextCursor && <Button onClick={() => onShow([...cursors, nextCursor])}>Older apps</Button>}
        </nav>
      )}
    </>
  )
}

function AppTile({ data, app, onOpen }: AppTileProps & { app: TeamApp }) {
  const { title, author, description } = app
  return (
    <button
      type="button"
      disabled={!isWebUrl(app.url)}
      onClick={() => onOpen(app)}
      className="flex h-full w-full min-w-0 cursor-pointer items-start gap-3 rounded-xl border border-line p-4 text-start outline-none hover:bg-surface-hover focus-visible:outline-2 focus-visible:-outline-offset-2 focus-visible:outline-focus focus-visible:outline-solid disabled:cursor-default disabled:opacity-50"
    >
      <AppIcon data={data} app={app} />
      <span className="flex min-w-0 flex-1 flex-col">
        <span dir="auto" className="truncate font-medium" title={title}>
          {title}
        </span>
        <span dir="auto" className="truncate text-ui-sm text-fg-muted">
          {author?.name}
        </span>
        {description && (
          <span dir="auto" className="mt-1 line-clamp-2 text-ui-compact wrap-anywhere text-fg-muted">
            {description}
          </span>
        )}
      </span>
    </button>
  )
}

export function AppIcon({ data, app: { id, title, icon_url } }: Pick<AppTileProps, 'data'> & { app: TeamApp }) {
  const picture = useRow(icon_url ? data.teamAppIcon(id, icon_url) : null, 'icon')
  if (picture) return <img src={picture.url} alt="" className="size-8 shrink-0 rounded-md" />
  return (
    <span aria-hidden className="grid size-8 shrink-0 place-items-center rounded-md bg-selected font-medium">
      {firstGraphemes(title?.trim() ?? '', 1).toUpperCase() || '·'}
    </span>
  )
}
