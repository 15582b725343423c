/// <reference lib="dom" />

/** Asks the page as the browser does before it closes the window, and lets it store what it has just begun to. */
export function askToLeave(): Promise<boolean> {
  const mayLeave = dispatchEvent(new Event('beforeunload', { cancelable: true }))
  return new Promise((resolve) => setTimeout(() => resolve(mayLeave), mayLeave ? 50 : 0))
}
