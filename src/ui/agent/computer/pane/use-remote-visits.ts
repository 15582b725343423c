import { useEffect, useRef } from 'react'
import { isBlankPageUrl } from '#shared/web-address.ts'
import type { RemoteBrowserSnapshot } from '../remote-browser/client/snapshot.ts'

export interface Visit {
  readonly url: string
  readonly title: string
}

/** Tells of each page that the person has seen in the remote browser. */
export function useRemoteVisits(
  browser: RemoteBrowserSnapshot | null,
  isShown: boolean,
  onVisit: (visit: Visit) => void,
): void {
  const told = useRef('')
  const isSettled = browser?.status === 'ready' && browser.pageReady && !browser.loading && browser.error === null
  const url = isShown && isSettled ? browser.url : ''
  const active = browser?.tabs.find(({ targetId }) => targetId === browser.activeId)
  const title = active?.url === url ? active.title : ''
  const key = JSON.stringify([browser?.activeId, url, title])
  useEffect(() => {
    if (isBlankPageUrl(url) || key === told.current || document.hidden) return
    told.current = key
    onVisit({ url, title })
  }, [key, url, title, onVisit])
}
