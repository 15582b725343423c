export type Role = 'device-uninstall' | 'local-agent-background' | 'device-background' | 'application'

/** What this process is for. `args` is everything after the executable. */
export function chooseRole(args: readonly string[], platform: NodeJS.Platform): Role {
  if (args.includes('--device-uninstall') || (platform === 'win32' && args[0] === '--squirrel-uninstall')) {
    return 'device-uninstall'
  }
  if (args.includes('--local-agent-background')) return 'local-agent-background'
  if (args.includes('--device-background')) return 'device-background'
  return 'application'
}
