import type { LeaveDocument } from '#ui/conversation/documents/frame/use-close-guard.ts'

let guard: LeaveDocument | null = null

/** The way out of the side panel. A view that has something to finish first stands in it. */
export const panelExit = {
  guard: (leave: LeaveDocument | null): void => void (guard = leave),
  isGuarded: (): boolean => guard !== null,
  /** Calls back when the panel may go, now or later. */
  leave: (callback: () => void, joins?: boolean): void => (guard ? guard(callback, joins) : callback()),
}
