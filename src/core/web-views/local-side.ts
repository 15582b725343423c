import { normalizeWebUrl } from '#shared/web-address.ts'
import { type BrowserViewEntry, isLoading } from './entry.ts'
import { checkedUrl, type ViewNavigation } from './navigation.ts'

export type LocalBrowserAction = { readonly action: 'navigate'; readonly url: string } | { readonly action: 'read' }

export type LocalBrowserAnswer =
  | { readonly requestedUrl: string; readonly loading: true }
  | { readonly url: string; readonly title: string; readonly text: string }

/** What the agent of a Local conversation does in the page that is shown for it. */
export interface LocalSide {
  /** The token of the opening that the person sees, or null. */
  localOpening(threadId: string): string | null
  localAction(threadId: string, opening: string, action: LocalBrowserAction): Promise<LocalBrowserAnswer>
}

const maxTextLength = 12_000
const maxTitleLength = 240
const readLimitMs = 2500
const readText = `(document.body?.innerText ?? '').slice(0, ${maxTextLength})`

export function createLocalSide(
  navigation: ViewNavigation,
  /** What the person sees, if it is current. */
  visible: () => BrowserViewEntry | null,
): LocalSide {
  const viewOf = (threadId: string) => {
    const entry = visible()
    return entry?.local?.threadId === threadId ? entry : null
  }
  const find = (threadId: string, opening: string) => {
    const entry = viewOf(threadId)
    if (!entry || entry.local!.opening !== opening) {
      throw new Error('Open a page in this Local conversation’s browser first')
    }
    return entry
  }

  async function read(entry: BrowserViewEntry, findAgain: () => BrowserViewEntry): Promise<LocalBrowserAnswer> {
    const { view, intent } = entry
    if (isLoading(entry)) throw new Error('The page is loading. Read it again when it finishes.')
    const { address } = view.state()
    const url = normalizeWebUrl(address)
    if (!url) throw new Error('Open an HTTP or HTTPS page first')
    if (view.hasDeveloperTools()) throw new Error('Close Developer Tools and try again')
    const text = await view.evaluate(readText, readLimitMs).catch(() => null)
    const isSame =
      findAgain() === entry && !isLoading(entry) && entry.intent === intent && view.state().address === address
    if (!isSame || typeof text !== 'string') throw new Error('The page changed. Read it again.')
    return { url, title: view.state().title.slice(0, maxTitleLength), text: text.slice(0, maxTextLength) }
  }

  return {
    localOpening: (threadId) => viewOf(threadId)?.local?.opening ?? null,
    async localAction(threadId, opening, action) {
      const entry = find(threadId, opening)
      if (action.action === 'read') return read(entry, () => find(threadId, opening))
      const requestedUrl = checkedUrl(action.url)
      navigation.load(entry, requestedUrl)
      return { requestedUrl, loading: true }
    },
  }
}
