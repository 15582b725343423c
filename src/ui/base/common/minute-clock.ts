import { useSyncExternalStore } from 'react'
import type { ReadableStore } from '#shared/snapshot-store.ts'

const minute = 60_000
const currentMinute = () => Math.floor(Date.now() / minute) * minute

const listeners = new Set<() => void>()
let timer: ReturnType<typeof setTimeout> | undefined

function armTimer() {
  timer = setTimeout(
    () => {
      for (const listener of [...listeners]) listener()
      if (listeners.size > 0) armTimer()
    },
    Math.max(1, currentMinute() + minute - Date.now()),
  )
}

/** One timer serves everybody who shows a time. */
function subscribe(listener: () => void) {
  // A wrapper of its own, so that one function may subscribe twice.
  const entry = () => listener()
  listeners.add(entry)
  if (listeners.size === 1) armTimer()
  return () => {
    listeners.delete(entry)
    if (listeners.size === 0) clearTimeout(timer)
  }
}

/** The time in ms at which the current minute began. */
export const minuteClock: ReadableStore<number> = { subscribe, getSnapshot: currentMinute }

/** Renders again when the next minute begins. */
export function useMinuteClock(): number {
  return useSyncExternalStore(subscribe, currentMinute)
}
