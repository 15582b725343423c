import { createEarlyReads } from '#ui/state/cache/early-reads.ts'

/** A script of its own, since it runs before the others have arrived. */
export const earlyReads = globalThis.quillmar && createEarlyReads(globalThis.quillmar)
