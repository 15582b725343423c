import { useState } from 'react'
import type { BrowserPage } from '#bridge/records.ts'

export interface LocalTab {
  readonly id: string
  readonly initialUrl: string
  /** What it reported last. */
  readonly page: BrowserPage | null
}

export interface LocalTabs {
  readonly tabs: readonly LocalTab[]
  /** Gives the id of the tab. One that is open already stays where it is. */
  open(url?: string, id?: string): string
  close(id: string): void
  report(id: string, page: BrowserPage): void
}

export const localTabTitle = ({ page, initialUrl }: LocalTab): string =>
  (page ? page.title || page.url : initialUrl) || 'New tab'

export const newLocalTab = (url = '', id: string = crypto.randomUUID()): LocalTab => ({
  id,
  initialUrl: url,
  page: null,
})

export function useLocalTabs(first: () => readonly LocalTab[]): LocalTabs {
  const [tabs, setTabs] = useState(first)
  return {
    tabs,
    open(url, id) {
      const tab = newLocalTab(url, id)
      setTabs((last) => (last.some((each) => each.id === tab.id) ? last : [...last, tab]))
      return tab.id
    },
    close: (id) => setTabs((last) => last.filter((tab) => tab.id !== id)),
    report: (id, page) => setTabs((last) => last.map((tab) => (tab.id === id ? { ...tab, page } : tab))),
  }
}
