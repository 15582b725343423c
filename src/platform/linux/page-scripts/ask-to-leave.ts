/// <reference lib="dom" />

/** Asks the page as the browser does before it closes the window. */
export function askToLeave(): boolean {
  return dispatchEvent(new Event('beforeunload', { cancelable: true }))
}
