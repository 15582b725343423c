import { useCallback } from 'react'
import { onlyOnePane, paneElementIds } from '../chrome/pane-limits.ts'
import { focusWhenReady, shownElement } from '#ui/base/common/focus-when-ready.ts'
import { composerField } from '#ui/conversation/composer/composer-focus.ts'
import { useSidePanel } from './side-panel-context.ts'

export const isNarrowWindow = () => matchMedia(onlyOnePane).matches

/** Closes the panel and gives the focus back to its button. */
export function useClosePanel(): () => void {
  const panel = useSidePanel()
  return useCallback(() => {
    panel.close()
    // In a narrow window its button comes back only with the conversation. Threads have none.
    const opener = `[aria-controls="${paneElementIds.inspector}"]`
    focusWhenReady(document.activeElement ?? document.body, () => shownElement(opener) ?? composerField())
  }, [panel])
}
