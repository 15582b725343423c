import { systemClock } from '#shared/clock.ts'
import { cacheScopeKey, conversationKey } from '#shared/keys.ts'
import { type LastView, lastViewTable } from '#shared/last-view.ts'
import { codeInUse } from '#ui/base/common/late-code.ts'
import { pageBridge } from '#ui/base/common/page-bridge.ts'
import { composerField } from '#ui/conversation/composer/composer-focus.ts'
import { createCacheBridgePersistence } from '#ui/state/cache/persistence.ts'
import { createTimer } from '#ui/state/conversation/timer.ts'
import type { WorkspaceController } from '#ui/state/controller/types.ts'
import { centreViewOf, conversationContentOf } from '../centre-view.ts'
import { narrowWindow } from '../chrome/pane-limits.ts'
import { messagePlaces } from './message-places.ts'
import { takePicture } from './take-picture.ts'

const restMs = 2000
/** By then nobody drags the window's edge any more. */
const resizedMs = 300

const isScrolledAway = ({ scrollTop, scrollHeight, clientHeight }: Element) =>
  scrollTop > 0 && scrollTop + clientHeight < scrollHeight - 1

/** Whether the next start looks the same: it knows nothing of menus, searches, side panels and places in a list. */
function isFirstView(workspace: WorkspaceController, root: Element): boolean {
  const snapshot = workspace.getSnapshot()
  return (
    centreViewOf(snapshot) === 'conversation' &&
    conversationContentOf(snapshot) === 'conversation' &&
    document.body.querySelector(':scope > [data-base-ui-portal]') === null &&
    (root.querySelector('[data-navigation-collapsed]') !== null) === matchMedia(narrowWindow).matches &&
    root.querySelector('aside, nav input, [aria-haspopup][aria-expanded=true], dialog[open]') === null &&
    ![...root.querySelectorAll('nav, nav *, [role=region]')].some(isScrolledAway)
  )
}

function takeLastView(workspace: WorkspaceController, script: string): LastView | null {
  const root = document.getElementById('root')
  const { page, conversationId, text } = workspace.getSnapshot()
  const agentId = page?.selected_agent?.id
  if (!root || agentId === undefined || !isFirstView(workspace, root)) return null
  const { attributes } = document.documentElement
  return {
    id: 'window',
    script,
    width: innerWidth,
    height: innerHeight,
    pixelRatio: devicePixelRatio,
    isDark: matchMedia('(prefers-color-scheme: dark)').matches,
    attributes: Object.fromEntries([...attributes].map(({ name, value }) => [name, value])),
    lateCode: codeInUse(),
    rules: document.adoptedStyleSheets.flatMap((sheet) => [...sheet.cssRules].map((rule) => rule.cssText)).join(''),
    places: messagePlaces(),
    html: takePicture(root, composerField(), { conversation: conversationKey(agentId, conversationId), text }),
  }
}

/**
 * Keeps in the cache what the window shows, for the first frame of the next start. It is taken when the window closes,
 * and before that whenever another conversation was opened or the window has another size, since nobody announces a
 * power cut.
 */
export function keepLastView(workspace: WorkspaceController, script: string): () => void {
  const life = new AbortController()
  const opened = createTimer(systemClock)
  const resized = createTimer(systemClock)
  let shown: string | null = null

  const take = () => {
    const snapshot = workspace.getSnapshot()
    const { session } = snapshot
    if (session.state !== 'signed_in' || session.organizationId === null) return
    // The next start begins behind a Local agent, with the conversation that was taken before.
    if (centreViewOf(snapshot) === 'local-agent') return
    const view = takeLastView(workspace, script)
    const cache = createCacheBridgePersistence(pageBridge, cacheScopeKey(session.userId, session.organizationId))
    cache
      .write(lastViewTable.collection, lastViewTable.version, { put: view ? [view] : [], replace: true })
      // The next start then shows its colour first.
      .catch(() => undefined)
  }
  const follow = () => {
    const { page, conversationId } = workspace.getSnapshot()
    const next = conversationKey(page?.selected_agent?.id ?? '', conversationId)
    if (next === shown) return
    shown = next
    opened.start(restMs, () => requestIdleCallback(take, { timeout: restMs }))
  }
  const end = workspace.subscribe(follow)
  follow()
  addEventListener('beforeunload', take, { signal: life.signal })
  addEventListener('resize', () => resized.start(resizedMs, take), { signal: life.signal })
  return () => {
    opened.stop()
    resized.stop()
    end()
    life.abort()
  }
}
