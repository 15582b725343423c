import { createContext, use, useSyncExternalStore } from 'react'
import { useShell } from '#ui/state/workspace-context.ts'
import { browserScopeKey, sessionKey } from '../scope.ts'
import { canShowSidePanel } from '../side-panel/side-panel.ts'
import type { BrowserAside, BrowserOpening } from './browser-aside.ts'

const BrowserAsideContext = createContext<BrowserAside | null>(null)

export const BrowserAsideProvider = BrowserAsideContext.Provider

export function useBrowserAside(): BrowserAside {
  const aside = use(BrowserAsideContext)
  if (!aside) throw new Error('The browser is missing')
  return aside
}

export interface BrowserState {
  /** It may belong to another conversation, and keeps its pages until the person is back there. */
  readonly opening: BrowserOpening | null
  readonly isShown: boolean
}

export function useBrowserState(): BrowserState {
  const aside = useBrowserAside()
  const opening = useSyncExternalStore(aside.subscribe, aside.getSnapshot)
  const scope = useShell(browserScopeKey)
  const session = useShell(sessionKey)
  // A large screen covers the browser together with the conversation.
  const hasRoom = useShell(canShowSidePanel)
  if (opening?.session !== session) return { opening: null, isShown: false }
  return { opening, isShown: opening.scope === scope && hasRoom && !opening.isHidden }
}
