/** The button in the navigation that opens the apps, and takes the focus back from them. */
export const appsButtonId = 'desktop-apps-button'

export const focusAppsButton = () => document.getElementById(appsButtonId)?.focus()
