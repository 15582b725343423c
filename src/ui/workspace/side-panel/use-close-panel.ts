import { useCallback } from 'react'
import { paneElementIds } from '../chrome/pane-limits.ts'
import { focusWhenReady, shownElement } from '../conversation/focus-when-ready.ts'
import { useSidePanel } from './side-panel-context.ts'

/** There is no room for a conversation beside the panel then. */
export const narrowWindow = '(max-width: 999px)'

export const isNarrowWindow = () => matchMedia(narrowWindow).matches

/** Closes the panel and gives the focus back to its button. */
export function useClosePanel(): () => void {
  const panel = useSidePanel()
  return useCallback(() => {
    panel.close()
    // In a narrow window its button comes back only with the conversation.
    const opener = `[aria-controls="${paneElementIds.inspector}"]`
    focusWhenReady(document.activeElement ?? document.body, () => shownElement(opener))
  }, [panel])
}
