/** The button in the navigation that opens the apps, and takes the focus back from them. */
export const appsButtonId = 'desktop-apps-button'

/** Tells whether the button is there to take it: the folded navigation has none. */
export function focusAppsButton(): boolean {
  const button = document.getElementById(appsButtonId)
  button?.focus()
  return button !== null && document.activeElement === button
}
