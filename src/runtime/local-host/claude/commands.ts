import { readdir } from 'node:fs/promises'
import { join, sep } from 'node:path'
import type { Environment } from '../native/person-environment.ts'
import { claudeFolder } from './sessions.ts'

async function commandsBelow(folder: string): Promise<string[]> {
  const [files, skills] = await Promise.all([
    readdir(join(folder, 'commands'), { recursive: true }).catch(() => []),
    readdir(join(folder, 'skills')).catch(() => []),
  ])
  const commands = files.filter((path) => path.endsWith('.md')).map((path) => path.slice(0, -'.md'.length))
  // Each skill is a folder.
  return [...commands.map((path) => path.replaceAll(sep, ':')), ...skills.filter((name) => !name.includes('.'))]
}

/** What the project and the person have taught Claude Code. Only it knows the rest, and tells it when it works there. */
export async function findClaudeCommands(project: string, environment: Environment): Promise<string[]> {
  const found = await Promise.all([join(project, '.claude'), claudeFolder(environment)].map(commandsBelow))
  return [...new Set(found.flat())].toSorted()
}
