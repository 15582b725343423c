import { IconButton } from '#ui/base/kit/button.tsx'
import { iconRegistry } from '#ui/base/kit/icons/registry.ts'
import { paneElementIds } from '../chrome/pane-limits.ts'
import { useBrowserAside, useBrowserState } from './browser-context.ts'

/** In the header of a conversation. `localThreadId`: of an agent of this computer that may use the pages. */
export function BrowserButton({ localThreadId }: { localThreadId?: string | null }) {
  const aside = useBrowserAside()
  const { isShown } = useBrowserState()
  return (
    <IconButton
      icon={iconRegistry.Globe}
      label={isShown ? 'Hide browser' : 'Open browser'}
      size="compact"
      pressed={isShown}
      aria-controls={paneElementIds.browser}
      onClick={() => (isShown ? aside.hide() : aside.open('button', undefined, localThreadId))}
    />
  )
}
