import { text as asText } from '#shared/readers.ts'
import type { WorkspaceCache } from '#ui/state/cache/types.ts'

export type TextStorage = Pick<Storage, 'getItem' | 'setItem' | 'removeItem'>

/** The session storage with a copy that outlives the window: what may have been sent must not be sent as another one. */
export const lastingStorage = ({ unfinished }: WorkspaceCache): TextStorage => ({
  getItem: (name) => sessionStorage.getItem(name) ?? asText(unfinished.get(name)) ?? null,
  setItem(name, text) {
    sessionStorage.setItem(name, text)
    unfinished.set(name, text)
  },
  removeItem(name) {
    sessionStorage.removeItem(name)
    unfinished.delete(name)
  },
})
