import { createHash } from 'node:crypto'
import type { BrowserPageState } from '#bridge/records.ts'
import type { MainWindow, MenuItem } from '#platform/contract.ts'
import type { WebViewOptions, WebViewProblem, WebViews } from '#platform/web-view-contract.ts'
import { isObject, type JsonObject } from '#shared/checks.ts'
import { ignoreFailure } from '../ignore-failure.ts'
import { type AgentSide, createAgentSide } from './agent-side.ts'
import { clampBrowserBounds } from './bounds.ts'
import { type BrowserViewEntry, type LocalOwner, pageOf, shownArtefact } from './entry.ts'
import { createLocalSide, type LocalSide } from './local-side.ts'
import { opensDeveloperTools, pageMenu } from './menu-and-keys.ts'
import { checkedUrl, createViewNavigation, type NavigationCollaborators } from './navigation.ts'

export interface BrowserIdentity {
  readonly userId: string
  readonly organizationId: string
  readonly generation: number
}

export interface BrowserViewsCollaborators extends Omit<NavigationCollaborators, 'isCurrent' | 'publish'> {
  readonly webViews: Pick<WebViews, 'open'>
  readonly windowKeys: readonly string[]
  window(): Pick<MainWindow, 'contentSize' | 'popupMenu'> | null
  /** Null unless somebody is signed in to an organization. */
  identity(): BrowserIdentity | null
  linkMenu(address: string): readonly MenuItem[]
  changed(state: BrowserPageState): void
}

/** The web pages that stand beside conversations. The page asks for them; requests are checked here. */
export interface BrowserViews extends LocalSide {
  mount(request: unknown): Promise<void>
  resize(request: unknown): void
  navigate(request: unknown): void
  command(request: unknown): void
  unmount(request: unknown): void
  close(): void
  readonly agent: AgentSide
}

const tabId = /^[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}$/
const localId = /^[0-9a-f-]{36}$/i
const cornerRadius = 14

const problems: Record<WebViewProblem, string> = {
  page: 'This page could not be loaded. Try reloading or open it externally.',
  crash: 'The browser stopped. Close and reopen this panel.',
  download: 'Files are not saved here. Open the page in your own browser.',
  print: 'Open the page in your own browser to print it.',
}

/** Each account has its own cookies. */
export function agentBrowserPartition({ userId, organizationId }: Omit<BrowserIdentity, 'generation'>): string {
  const account = createHash('sha256').update(JSON.stringify([userId, organizationId]))
  return `persist:agent-browser-${account.digest('hex')}`
}

function localOwnerOf({ localThreadId: threadId, localOpening: opening }: JsonObject): LocalOwner | null {
  if ((threadId ?? null) === null && (opening ?? null) === null) return null
  const isId = (value: unknown): value is string => typeof value === 'string' && localId.test(value)
  if (!isId(threadId) || !isId(opening)) throw new Error('Invalid Local browser conversation')
  return { threadId, opening }
}

export function createBrowserViews(collaborators: BrowserViewsCollaborators): BrowserViews {
  const { webViews, windowKeys, window, identity, linkMenu, changed } = collaborators
  const entries = new Map<string, BrowserViewEntry>()
  let visible: BrowserViewEntry | null = null

  const isCurrent = (entry: BrowserViewEntry) =>
    entries.get(entry.id) === entry && entry.generation === identity()?.generation
  const isUsable = (entry: BrowserViewEntry) => isCurrent(entry) && entry.view.isAlive()
  const publish = (entry: BrowserViewEntry) => {
    if (isCurrent(entry)) changed({ id: entry.id, page: pageOf(entry) })
  }
  const navigation = createViewNavigation({ ...collaborators, isCurrent, publish })

  function check(request: unknown): { request: JsonObject; id: string; account: BrowserIdentity } {
    const account = identity()
    const { id, generation } = isObject(request) ? request : {}
    if (!account || generation !== account.generation || typeof id !== 'string' || !tabId.test(id)) {
      throw new Error('Browser session changed. Reopen the browser.')
    }
    return { request: request as JsonObject, id, account }
  }
  function find(argument: unknown): { request: JsonObject; entry: BrowserViewEntry } {
    const { request, id, account } = check(argument)
    const entry = entries.get(id)
    if (entry?.generation !== account.generation) throw new Error('Browser is closed')
    return { request, entry }
  }

  function place(entry: BrowserViewEntry, bounds: unknown): void {
    const open = window()
    if (!open) return
    const rectangle = clampBrowserBounds(bounds, open.contentSize())
    const isVisible = rectangle.width > 0 && rectangle.height > 0
    if (isVisible && visible !== entry) visible?.view.place(null)
    if (isVisible) visible = entry
    else if (visible === entry) visible = null
    entry.view.place(isVisible ? rectangle : null)
  }

  function destroy(entry: BrowserViewEntry): void {
    if (entries.get(entry.id) === entry) entries.delete(entry.id)
    if (visible === entry) visible = null
    entry.view.close()
  }

  function follow(entry: BrowserViewEntry): void {
    const { view } = entry
    let wasLoading = false
    view.onChanged(({ isLoading }) => {
      if (isLoading && !wasLoading) entry.error = null
      wasLoading = isLoading
      publish(entry)
    })
    view.onProblem((problem) => {
      entry.error = problems[problem]
      publish(entry)
    })
    view.onMenu(({ point, windowPoint, link }) => {
      if (visible !== entry || !isCurrent(entry)) return
      ignoreFailure(window()?.popupMenu(pageMenu(view, point, link === null ? [] : linkMenu(link)), windowPoint))
    })
  }

  return {
    async mount(argument) {
      const { request, id, account } = check(argument)
      const url = checkedUrl(request.url, 'Invalid browser URL')
      const open = window()
      if (!open) throw new Error('Window is closed')
      clampBrowserBounds(request.bounds, open.contentSize())
      const local = localOwnerOf(request)
      const last = entries.get(id)
      if (last) destroy(last)

      const partition = agentBrowserPartition(account) + (local ? '-local' : '')
      const options: WebViewOptions = {
        partition,
        cornerRadius,
        windowKeys,
        mayNavigate: (address) => isCurrent(entry) && navigation.follows(entry, address),
        takeKey(key) {
          if (visible !== entry || !isCurrent(entry) || !opensDeveloperTools(key)) return false
          entry.view.toggleDeveloperTools()
          return true
        },
      }
      const entry: BrowserViewEntry = {
        id,
        generation: account.generation,
        partition,
        firstUrl: url,
        local,
        view: webViews.open(options),
        intent: 0,
        preparing: null,
        artefact: null,
        error: null,
      }
      // Its browser may need seconds to start. The page moves and closes the view meanwhile.
      entries.set(id, entry)
      follow(entry)
      place(entry, request.bounds)
      navigation.open(entry, url)
      try {
        await entry.view.started
      } catch (error) {
        destroy(entry)
        throw error
      }
    },

    resize(argument) {
      const { request, entry } = find(argument)
      place(entry, request.bounds)
    },

    navigate(argument) {
      const { request, entry } = find(argument)
      navigation.open(entry, checkedUrl(request.url))
    },

    command(argument) {
      const { request, entry } = find(argument)
      const { view } = entry
      const { command } = request
      if (command !== 'devtools' && command !== 'focus') entry.intent++
      switch (command) {
        case 'back':
          return view.go(-1)
        case 'forward':
          return view.go(1)
        case 'reload': {
          // Its viewer lets nobody in for long.
          const link = shownArtefact(entry)
          return link === null ? view.reload() : navigation.open(entry, link)
        }
        case 'stop':
          view.stop()
          return publish(entry)
        case 'devtools':
          return view.toggleDeveloperTools()
        case 'focus':
          return view.focus()
        default:
          throw new Error('Unknown browser command')
      }
    },

    unmount(argument) {
      const { id, account } = check(argument)
      const entry = entries.get(id)
      if (entry?.generation === account.generation) destroy(entry)
    },

    close() {
      for (const entry of [...entries.values()]) destroy(entry)
    },

    agent: createAgentSide({
      navigation,
      isSignedIn: () => identity() !== null,
      entries: () => entries.values(),
      isCurrent: isUsable,
      visibleId: () => visible?.id ?? null,
      destroy,
    }),
    ...createLocalSide(navigation, () => (visible && isUsable(visible) ? visible : null)),
  }
}
