import { useSyncExternalStore } from 'react'
import { isObject } from '#shared/checks.ts'
import { parseJson } from '#shared/readers.ts'
import { defaultInspectorView, type InspectorViewKey, parseInspectorView } from '#ui/agent/panel/views.ts'

/** How the person left the side panel of one agent. */
export interface SidePanelState<Tab extends string = InspectorViewKey> {
  readonly open: boolean
  readonly tab: Tab
}

type Entry<Tab extends string> = readonly [key: string, state: SidePanelState<Tab>]
type ParseTab<Tab extends string> = (tab: string) => Tab | null

function parseEntry<Tab extends string>(value: unknown, parseTab: ParseTab<Tab>): Entry<Tab> | null {
  if (!Array.isArray(value) || value.length !== 2) return null
  const [key, state] = value as unknown[]
  if (typeof key !== 'string' || key === '' || !isObject(state)) return null
  const tab = typeof state.tab === 'string' ? parseTab(state.tab) : null
  return typeof state.open === 'boolean' && tab !== null ? [key, { open: state.open, tab }] : null
}

/** What is usable of the stored text, in its order. */
export function parseSidePanelEntries<Tab extends string>(text: string, parseTab: ParseTab<Tab>): Entry<Tab>[] {
  const list = parseJson(text)
  return Array.isArray(list) ? list.map((value) => parseEntry(value, parseTab)).filter((entry) => entry !== null) : []
}

export interface SidePanelStore<Tab extends string = InspectorViewKey> {
  get(key: string): SidePanelState<Tab> | undefined
  remember(key: string, change: Partial<SidePanelState<Tab>>, fallback: SidePanelState<Tab>): void
  /** Keeps the agent from being forgotten before others. */
  visit(key: string): void
  subscribe(listener: () => void): () => void
}

export interface SidePanelStoreOptions<Tab extends string> {
  readonly storage: Pick<Storage, 'getItem' | 'setItem'> | null
  readonly storageKey: string
  readonly parseTab: ParseTab<Tab>
  readonly limit?: number
}

export function createSidePanelStore<Tab extends string>({
  storage,
  storageKey,
  parseTab,
  limit = 200,
}: SidePanelStoreOptions<Tab>): SidePanelStore<Tab> {
  /** The least recently used first. */
  let states = new Map<string, SidePanelState<Tab>>()
  let storedText: string | null = null
  let isLoaded = false
  let isMemoryOnly = storage === null
  const listeners = new Set<() => void>()

  /** Another window may have written since the last time. */
  function load(): void {
    if (isMemoryOnly) return
    try {
      const text = storage?.getItem(storageKey) ?? ''
      if (!isLoaded || text !== storedText) states = new Map(parseSidePanelEntries(text, parseTab))
      storedText = text
      isLoaded = true
    } catch {
      // What is remembered so far still holds.
    }
  }

  function save(key: string, state: SidePanelState<Tab>): void {
    states.delete(key)
    states.set(key, state)
    for (const oldest of states.keys()) {
      if (states.size <= limit) break
      states.delete(oldest)
    }
    if (!isMemoryOnly) {
      try {
        storedText = JSON.stringify([...states])
        storage?.setItem(storageKey, storedText)
      } catch {
        isMemoryOnly = true
      }
    }
    for (const listener of [...listeners]) listener()
  }

  return {
    get(key) {
      if (!isLoaded) load()
      return states.get(key)
    },
    remember(key, change, fallback) {
      load()
      const known = states.get(key)
      const next = { ...(known ?? fallback), ...change }
      if (known?.open !== next.open || known.tab !== next.tab) save(key, next)
    },
    visit(key) {
      load()
      const state = states.get(key)
      if (state && [...states.keys()].at(-1) !== key) save(key, state)
    },
    subscribe(listener) {
      const entry = () => listener()
      listeners.add(entry)
      return () => void listeners.delete(entry)
    },
  }
}

export const closedPanel: SidePanelState = { open: false, tab: defaultInspectorView }

function pageStorage(): Storage | null {
  try {
    return localStorage
  } catch {
    return null
  }
}

export const sidePanelStore = createSidePanelStore({
  storage: pageStorage(),
  storageKey: 'quillmar.desktop.side-panel',
  parseTab: parseInspectorView,
})

export function useSidePanelState(key: string | null): SidePanelState {
  return useSyncExternalStore(sidePanelStore.subscribe, () => (key && sidePanelStore.get(key)) || closedPanel)
}
