import '#ui/base/kit/scroll-properties.ts'
import { pause } from '#shared/clock.ts'
import { lateCodeElement } from '#shared/last-view.ts'
import { createCrashMark } from '#ui/state/cache/crash-mark.ts'
import { createEarlyReads } from '#ui/state/cache/early-reads.ts'
import { findStandIn } from '#ui/workspace/last-view/stand-in.ts'

export const crashMark = createCrashMark(() => localStorage)

// The last view may still be on its way.
while (!document.getElementById('root')) await new Promise((resolve) => setTimeout(resolve))

/** What the window shows until the page stands. Null: only its colour. */
export const standIn = findStandIn()

// Answers of the core would hold up the first frame. A hidden window draws none.
if (standIn) await Promise.race([new Promise(requestAnimationFrame), pause(200)])
const lateCode = document.querySelector<HTMLTemplateElement>(`#${lateCodeElement}`)
if (lateCode) document.body.append(lateCode.content)

/** A script of its own, since it runs before the others have arrived. */
export const earlyReads = globalThis.quillmar && createEarlyReads(globalThis.quillmar, crashMark)
