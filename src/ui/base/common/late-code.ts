import { useEffect, useState, useSyncExternalStore } from 'react'
import { createSnapshotStore } from '#shared/snapshot-store.ts'

type Load = () => Promise<unknown>

let waiting: readonly Load[] = []
let hasBegun = false

interface LateModule {
  readonly fetch: Load
  /** How many places of the page need it right now. */
  users: number
}

/** By the text of its `import`, which names the file. */
const modules = new Map<string, LateModule>()

/** What the page needs right now of all that came late, for `loadCode` at a later start of the same build. */
export const codeInUse = (): readonly string[] =>
  [...modules].filter(([, { users }]) => users > 0).map(([name]) => name)

/** For a view that has to stand whole in its first frame. What does not load is tried again by whoever needs it. */
export async function loadCode(names: readonly string[]): Promise<void> {
  const known = names.filter((name) => modules.has(name))
  await Promise.allSettled(known.map((name) => modules.get(name)!.fetch()))
  // Some of it is only known to what has just come.
  const rest = names.filter((name) => !known.includes(name))
  if (known.length > 0 && rest.length > 0) await loadCode(rest)
}

/** One after the other, so that a click or a key never waits for more than one of them. */
async function loadWaiting(): Promise<void> {
  for (let load = waiting[0]; load; load = waiting[0]) {
    waiting = waiting.slice(1)
    // A page that draws nothing may never count as idle.
    await new Promise((resolve) => requestIdleCallback(resolve, { timeout: 500 }))
    // Whoever needs it tries once more, and tells of a failure.
    await load().catch(() => undefined)
  }
}

/** The first view stands: now comes what it did without. */
export async function loadLateCode(): Promise<void> {
  hasBegun = true
  await loadWaiting()
}

/** For code that is needed soon, but that the first frame must not wait for. */
export function afterFirstFrame(load: () => void): void {
  if (hasBegun) load()
  else requestAnimationFrame(() => setTimeout(load))
}

export interface LateCodeOptions {
  /** Not even an idle page loads it: few people open it on a day, and what is loaded takes room until the end. */
  isRare?: boolean
  /** Comes before all the rest: the person waits for what it brings. */
  isFirst?: boolean
  /** Whether the view stays useful without it, should it not load. Else the view that needs it fails. */
  isOptional?: boolean
}

/**
 * For a module that the first frame does without, such as what opens at a click. It comes when the page is idle, and at
 * once when it is needed before. The hook gives null until then. Whoever knows that it will be needed calls `fetch`.
 */
export function lateCode<Code extends object>(
  load: () => Promise<Code>,
  { isOptional = false, isRare = false, isFirst = false }: LateCodeOptions = {},
) {
  const store = createSnapshotStore<Code | null>(null)
  let loading: Promise<void> | null = null
  const fetch = () =>
    (loading ??= load().then(store.set, (error: unknown) => {
      loading = null
      throw error
    }))
  const module: LateModule = { fetch, users: 0 }
  modules.set(String(load), module)
  if (!isRare) waiting = isFirst ? [fetch, ...waiting] : [...waiting, fetch]
  if (hasBegun && !isRare) void loadWaiting()

  function useLateCode(isNeeded = false): Code | null {
    const code = useSyncExternalStore(store.subscribe, store.getSnapshot)
    const [failure, setFailure] = useState<{ readonly error: unknown } | null>(null)
    useEffect(() => {
      if (!isNeeded) return
      module.users++
      return () => {
        module.users--
      }
    }, [isNeeded])
    useEffect(() => {
      if (!isNeeded || code) return
      const need = () =>
        fetch().catch((error: unknown) => {
          console.error('A part of Quillmar did not load', error)
          if (!isOptional) setFailure({ error })
        })
      afterFirstFrame(() => void need())
    }, [isNeeded, code])
    // The notice that takes the view's place offers another try.
    if (failure) throw failure.error
    return code
  }
  return Object.assign(useLateCode, { fetch })
}
