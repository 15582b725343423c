/** Whatever still waits for the browser fails with it. */
export const closedMessage = 'Your browser closed the connection.'
