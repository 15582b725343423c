import { realpath, stat } from 'node:fs/promises'
import { homedir } from 'node:os'
import { isAbsolute, sep } from 'node:path'
import { Refusal } from '../refusal.ts'

const isInside = (folder: string, project: string) =>
  folder === project || folder.startsWith(project.endsWith(sep) ? project : project + sep)

/** Also where it begins as in a terminal, with `~` for the person's home. */
export const fullPath = (chosen: string): string => chosen.trim().replace(/^~(?=\/|$)/, () => homedir())

/** The folder that somebody chose for an agent, when it may work there. No projects means anywhere. */
export async function checkProjectFolder(chosen: string, projects: readonly string[]): Promise<string> {
  const folder = fullPath(chosen)
  const found = isAbsolute(folder) ? await stat(folder).catch(() => null) : null
  if (!found?.isDirectory()) throw new Refusal('Choose a project folder that exists on this computer')
  if (projects.length === 0) return folder
  const realFolder = await realpath(folder)
  const realProjects = await Promise.all(projects.map((project) => realpath(project).catch(() => null)))
  const isAllowed = realProjects.some((project) => project !== null && isInside(realFolder, project))
  if (!isAllowed) throw new Refusal('Choose a folder inside one of your project folders')
  return folder
}
