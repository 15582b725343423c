import { useCallback } from 'react'
import { normalizeWebUrl } from '#shared/web-address.ts'
import { pageBridge } from '#ui/base/common/page-bridge.ts'
import { useWorkspace } from '#ui/state/workspace-context.ts'
import { useBrowserAside } from './browser-context.ts'
import { openOutside } from './open-outside.ts'

/**
 * Opens web pages beside the conversation, and everything else outside. `localThreadId`: of an agent of this computer that
 * may use the pages.
 */
export function useOpenPage(localThreadId?: string | null): (address: string) => void {
  const { workspace } = useWorkspace()
  const aside = useBrowserAside()
  return useCallback(
    (address) => {
      const url = pageBridge.browser ? normalizeWebUrl(address) : null
      if (url) aside.open('link', { location: 'local', url }, localThreadId)
      else openOutside(workspace, address)
    },
    [workspace, aside, localThreadId],
  )
}
