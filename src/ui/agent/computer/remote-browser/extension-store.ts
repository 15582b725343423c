/** Where people get extensions for the browser of the computer. */
export const extensionStoreUrl = 'https://chromewebstore.google.com/'

export const isExtensionStore = (address: string): boolean =>
  URL.parse(address)?.origin === new URL(extensionStoreUrl).origin
