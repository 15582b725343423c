import { useCallback } from 'react'
import { useWorkspace } from '#ui/state/workspace-context.ts'
import { useBrowserAside } from '../browser/browser-context.ts'
import { useSidePanel } from '../side-panel/side-panel-context.ts'
import { isNarrowWindow } from '../side-panel/use-close-panel.ts'
import { type OpenConversationOptions, showConversation } from './show-conversation.ts'

/** Takes away what covers the conversation with an agent: its side panel or its browser, where they leave no room. */
export function useUncoverConversation(): (agentId: string) => void {
  const panel = useSidePanel()
  const browser = useBrowserAside()
  return useCallback(
    (agentId) => {
      const isNarrow = isNarrowWindow()
      if (isNarrow) panel.uncover(agentId)
      const opening = browser.getSnapshot()
      if (opening?.agentId !== agentId) return
      if (isNarrow) browser.hide()
      else if (opening.isExpanded) browser.toggleExpansion()
    },
    [panel, browser],
  )
}

/** Takes the person to a conversation, whatever covers it. */
export function useShowConversation() {
  const { workspace } = useWorkspace()
  const uncover = useUncoverConversation()
  return useCallback(
    (agentId: string, conversationId?: string, options?: OpenConversationOptions) => {
      uncover(agentId)
      showConversation(workspace, agentId, conversationId, options)
    },
    [workspace, uncover],
  )
}
