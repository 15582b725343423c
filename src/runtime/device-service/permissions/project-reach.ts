import { lstat, realpath } from 'node:fs/promises'
import { dirname, isAbsolute, relative, resolve, sep } from 'node:path'
import type { JsonObject } from '#shared/checks.ts'
import type { LocalRoot } from '#machine/device/local-permissions.ts'

export function contains(root: string, path: string): boolean {
  const inside = relative(root, path)
  return !isAbsolute(inside) && inside !== '..' && !inside.startsWith(`..${sep}`)
}

/** Whether a folder lies in another one, or would if it were there. */
async function staysIn(root: string, folder: string): Promise<boolean> {
  if (!contains(root, folder)) return false
  const real = await realpath(folder).catch(() => null)
  if (real !== null) return contains(root, real)
  // A link that leads nowhere must look like one that leads outside.
  const link = await lstat(folder).catch(() => null)
  return !link && staysIn(root, dirname(folder))
}

/** A search for programs by their paths would tell what there is outside. */
export async function assertInside({ path }: LocalRoot, folder: string, { names, command }: JsonObject): Promise<void> {
  const programs = [...(Array.isArray(names) ? names : []), ...(Array.isArray(command) ? command.slice(0, 1) : [])]
  const paths = programs.map(String).filter((name) => name.includes('/'))
  const areInside = await Promise.all(paths.map((name) => staysIn(path, dirname(resolve(folder, name)))))
  if (areInside.includes(false)) throw new Error('Programs outside your selected projects are found by name only')
}
