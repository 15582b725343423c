import { createContext, use } from 'react'
import { sidePanelKey } from '../scope.ts'
import { useShell } from '#ui/state/workspace-context.ts'
import { useSidePanelState } from './memory.ts'
import { canShowSidePanel, type SidePanel } from './side-panel.ts'

const SidePanelContext = createContext<SidePanel | null>(null)

export const SidePanelProvider = SidePanelContext.Provider

export function useSidePanel(): SidePanel {
  const panel = use(SidePanelContext)
  if (!panel) throw new Error('The side panel is missing')
  return panel
}

/** Null while no agent has a panel to show. */
export function useSidePanelView() {
  const state = useSidePanelState(useShell((snapshot) => sidePanelKey(snapshot)))
  const canShow = useShell(canShowSidePanel)
  return canShow ? state : null
}
