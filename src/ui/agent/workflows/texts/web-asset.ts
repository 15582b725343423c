import { buildSettings } from '#shared/build-settings.ts'

/** Logos lie on the service's web site. */
export const webAsset = (path: string): string => new URL(path, buildSettings.webOrigin).href
