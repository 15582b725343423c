import type { BrowserPage } from '#bridge/records.ts'

/** Tells of each page of a tab once, as soon as it has loaded. */
export function createVisitLog(record: (visit: { url: string; title: string }) => void) {
  const last = new Map<string, string>()
  return (tabId: string, { url, title, loading, error }: BrowserPage): void => {
    const key = JSON.stringify([url, title])
    if (url === '' || loading || error !== null || last.get(tabId) === key) return
    last.set(tabId, key)
    record({ url, title })
  }
}
