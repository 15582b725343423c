/** The button in the navigation that opens the creation, and takes the focus back from it. */
export const createButtonId = 'desktop-create-button'

export const focusCreateButton = () => document.getElementById(createButtonId)?.focus()
