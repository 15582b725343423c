/** Arguments: the profile's folder, the build, and `--watch-supervisor` when the starter's end is also ours. */
export async function startLocalHost(args: readonly string[]): Promise<void> {
  throw new Error(`No host for ${args[0]}`)
}
