type Leave = (callback: () => void) => void

let guard: Leave | null = null

/** The way out of the side panel. A view that has something to finish first stands in it. */
export const panelExit = {
  /** `leave` calls back when the panel may go, now or later. */
  guard: (leave: Leave | null): void => void (guard = leave),
  isGuarded: (): boolean => guard !== null,
  leave: (callback: () => void): void => (guard ? guard(callback) : callback()),
}
