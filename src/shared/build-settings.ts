/** Values that a build may replace. Every host lies below one domain of the maker. */
export const buildSettings = {
  /** Where the service's API and its web pages live, unless `QUILLMAR_DESKTOP_ORIGIN` names another origin. */
  productionOrigin: 'https://app.quillmar.example',
  /** The service's public web origin: links and library images of the agents resolve against it. */
  webOrigin: 'https://app.quillmar.example',
  /** Below it lie the sites that agents publish. */
  agentSitesDomain: 'sites.quillmar.example',
  /** The provider of voice calls and dictation, unless `QUILLMAR_VOICE_ORIGIN` names another origin. */
  voiceOrigin: 'https://api.openai.com',
  /** Where people make the key with which they connect a Mac of their own account. */
  macKeyPage: 'https://app.quillmar.example/help/mac-keys',
  /** Where people sign in to the apps that their agents use. */
  integrationConnectHost: 'connect.quillmar.example',
  /** The id that the platform of the apps gave to Mossgrange. */
  mossgrangeToolkit: 'CUSTOM_000000000000000000000000000000',
  /** The host of the update feed, the archives and the installers. */
  downloadOrigin: 'https://download.quillmar.example',
  /** The project of the product analytics. Without a key in the form of its vendor, none of its code is loaded. */
  analyticsKey: '',
  analyticsHosts: { ingestion: 'https://eu.i.posthog.com', website: 'https://eu.posthog.com' },
  /** Reverse-domain prefix of the bundle identifiers. */
  bundlePrefix: 'example.quillmar',
  /** Top-level prefix of the application user model ids that the Windows installer gives its shortcuts. */
  windowsAppPrefix: 'com',
  /** Virtual address of the window's own page. The layer serves it; it never reaches a network. */
  pageOrigin: 'https://app.quillmar.invalid',
} as const
