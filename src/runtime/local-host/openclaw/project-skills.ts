import { readdir, readFile, realpath, stat } from 'node:fs/promises'
import { join, sep } from 'node:path'
import type { LocalCommand } from '#shared/local-agents/records.ts'

export interface ProjectSkill extends LocalCommand {
  readonly content: string
}

const skillFolders = [join('.agents', 'skills'), 'skills']
const mostSkills = 200
const largestSkill = 100_000

/** A value of the header, which may stand in quotes or go on in the lines below. */
function headerValue(header: string, name: string): string | undefined {
  const found = new RegExp(`^${name}:[ \\t]*(.*(?:\\n[ \\t]+.*)*)`, 'm').exec(header)?.[1]
  const value = found
    ?.replace(/^[|>][+-]?\s/, '')
    .replaceAll(/\s+/g, ' ')
    .trim()
  return value?.replace(/^(["'])(.*)\1$/, '$2') || undefined
}

async function readSkill(project: string, file: string, folderName: string): Promise<ProjectSkill | null> {
  // A link in somebody's project must not hand other files of this computer to a model.
  const path = await realpath(file)
  const found = await stat(path)
  if (!path.startsWith(project + sep) || !found.isFile() || found.size > largestSkill) return null
  const content = (await readFile(path, 'utf8')).replaceAll('\r\n', '\n')
  const header = /^---\n([\s\S]*?)\n---(?:\n|$)/.exec(content)?.[1] ?? ''
  // Some have a title there, with blanks. Nobody could call them by it.
  const names = [headerValue(header, 'name') ?? '', folderName]
  const name = names.find((one) => /^[\p{L}\p{N}_-]{1,64}$/u.test(one))
  if (name === undefined) return null
  return { name, description: headerValue(header, 'description') ?? '', source: 'skill', content }
}

/** What the project teaches its agents, by name. Of two skills with one name the first counts. */
export async function findProjectSkills(folder: string): Promise<ProjectSkill[]> {
  const project = await realpath(folder).catch(() => null)
  if (project === null) return []
  const skills = new Map<string, ProjectSkill>()
  for (const skillFolder of skillFolders) {
    const names = await readdir(join(project, skillFolder)).catch(() => [])
    for (const name of names.toSorted((a, b) => a.localeCompare(b)).slice(0, mostSkills)) {
      const skill = await readSkill(project, join(project, skillFolder, name, 'SKILL.md'), name).catch(() => null)
      if (skill && !skills.has(skill.name)) skills.set(skill.name, skill)
    }
  }
  return [...skills.values()].toSorted((a, b) => a.name.localeCompare(b.name))
}

/** The names that a message calls: "/name" at its beginning, "$name" anywhere. */
export const calledSkills = (message: string): Set<string> =>
  new Set(Array.from(message.matchAll(/^\s*\/([\p{L}\p{N}_-]+)|(?<!\S)\$([\p{L}\p{N}_-]+)/gu), ([, a, b]) => (a ?? b)!))
