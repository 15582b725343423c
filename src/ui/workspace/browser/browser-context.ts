import { createContext, use, useSyncExternalStore } from 'react'
import { useShell } from '#ui/state/workspace-context.ts'
import { browserScopeKey } from '../scope.ts'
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
  /** Of the conversation in the centre. */
  readonly opening: BrowserOpening | null
  readonly isShown: boolean
}

export function useBrowserState(): BrowserState {
  const aside = useBrowserAside()
  const opening = useSyncExternalStore(aside.subscribe, aside.getSnapshot)
  const scope = useShell(browserScopeKey)
  // A large screen covers the browser together with the conversation.
  const hasRoom = useShell(canShowSidePanel)
  const isOurs = opening !== null && opening.scope === scope
  return { opening: isOurs ? opening : null, isShown: isOurs && hasRoom && !opening.isHidden }
}
