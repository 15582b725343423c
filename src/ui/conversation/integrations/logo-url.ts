import { buildSettings } from '#shared/build-settings.ts'

/** The name under which an app is known, whatever id it goes by. */
export const toolkitName = (toolkit: string): string =>
  toolkit === buildSettings.mossgrangeToolkit ? 'mossgrange' : toolkit

/** The name of an app's logo file. */
export const logoAssetKey = (toolkit: string): string =>
  toolkit === 'linkedin_messages' ? 'linkedin' : toolkitName(toolkit)

export const integrationLogoUrl = (toolkit: string): string =>
  `/integrations/catalog/${encodeURIComponent(logoAssetKey(toolkit))}.svg`
