import { posix, win32 } from 'node:path'

const switchStart = '--device-app-data='

/** The folder that every role keeps its files in, so that all of them meet in one place. */
export function applicationDataDirectory(
  args: readonly string[],
  defaultFolder: string,
  platform: NodeJS.Platform = process.platform,
): string {
  const given = args.filter((argument) => argument.startsWith(switchStart))
  if (given.length > 1) throw new Error('Only one desktop application-data directory is allowed')
  const folder = given[0]?.slice(switchStart.length) ?? defaultFolder
  const rules = platform === 'win32' ? win32 : posix
  // oxlint-disable-next-line no-control-regex
  if (!rules.isAbsolute(folder) || /[\x00-\x1f\x7f]/.test(folder)) {
    throw new Error('An absolute desktop application-data directory is required')
  }
  return rules.resolve(folder)
}
