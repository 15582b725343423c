import { buildSettings } from '#shared/build-settings.ts'
import { isObject } from '#shared/checks.ts'

export type UpdatePlatform = 'darwin-arm64' | 'win32-x64'

export function updatePlatformFor(platform: NodeJS.Platform): UpdatePlatform {
  return platform === 'win32' ? 'win32-x64' : 'darwin-arm64'
}

export interface Release {
  readonly version: string
  readonly url: string
}

export function updateFeedUrl(platform: UpdatePlatform, origin: string = buildSettings.downloadOrigin): string {
  return `${origin}/desktop/latest/${platform}/releases.json`
}

export function installerUrl(origin: string = buildSettings.downloadOrigin): string {
  return `${origin}/desktop/latest/win32-x64/Quillmar-windows-x64-setup.exe`
}

function archivePath(platform: UpdatePlatform, version: string): string {
  const file = platform === 'win32-x64' ? `Quillmar-${version}-full.nupkg` : 'Quillmar-macos-arm64.zip'
  return `/desktop/v${version}/${platform}/${file}`
}

export function parseReleaseVersion(text: string): readonly number[] {
  const parts = /^(0|[1-9]\d*)\.(0|[1-9]\d*)\.(0|[1-9]\d*)$/.exec(text)?.slice(1).map(Number)
  if (!parts?.every(Number.isSafeInteger)) throw new Error('Invalid desktop release version')
  return parts
}

export function isNewerVersion(version: string, than: string): boolean {
  const other = parseReleaseVersion(than)
  const differences = parseReleaseVersion(version).map((part, index) => part - other[index]!)
  return (differences.find((difference) => difference !== 0) ?? 0) > 0
}

/** The newest release of a feed. Whatever the feed says, nothing but our own archive is ever downloaded. */
export function checkUpdateFeed(
  feed: unknown,
  platform: UpdatePlatform,
  origin: string = buildSettings.downloadOrigin,
): Release {
  if (!isObject(feed) || typeof feed.currentRelease !== 'string' || !Array.isArray(feed.releases)) {
    throw new Error('Invalid desktop update feed')
  }
  const version = feed.currentRelease
  parseReleaseVersion(version)
  const entry = feed.releases.find((release) => isObject(release) && release.version === version)
  const update: unknown = entry?.updateTo
  if (!isObject(update) || update.version !== version || typeof update.url !== 'string') {
    throw new Error('Missing current desktop release')
  }
  const url = URL.parse(update.url)
  // The normal form shows credentials, a query or a fragment, even empty ones.
  if (url?.href !== origin + archivePath(platform, version)) throw new Error('Unexpected desktop update destination')
  return { version, url: url.href }
}
