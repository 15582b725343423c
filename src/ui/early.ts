import { createCrashMark } from '#ui/state/cache/crash-mark.ts'
import { createEarlyReads } from '#ui/state/cache/early-reads.ts'
import { findStandIn } from '#ui/workspace/last-view/stand-in.ts'

export const crashMark = createCrashMark(() => localStorage)

/** A script of its own, since it runs before the others have arrived. */
export const earlyReads = globalThis.quillmar && createEarlyReads(globalThis.quillmar, crashMark)

/** What the window shows until the page stands. Null: only its colour. */
export const standIn = findStandIn()
