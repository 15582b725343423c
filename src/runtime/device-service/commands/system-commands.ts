import { delimiter } from 'node:path'
import { hasOnlyMembers, isBoundedList, isObject, isSafeCount, type JsonObject } from '#shared/checks.ts'
import type { FoundProgram, PersonPrograms } from '../../local-host/native/person-environment.ts'
import type { Outlasts } from '../cloud/work.ts'
import type { SystemCommand } from '../permissions/admission.ts'
import { findProgram } from './find-program.ts'
import { runProgram } from './run-program.ts'

/** A command whose parameters have been checked. */
export type PreparedCommand = (folder: string, signal: AbortSignal, outlasts: Outlasts) => Promise<JsonObject>

const refused = 'Invalid local request'
const usualLimitMs = 10 * 60_000
const longestLimitMs = 60 * 60_000

const isWord = (value: unknown): value is string => typeof value === 'string' && !value.includes('\0')
const isFilledWord = (value: unknown): value is string => isWord(value) && value !== ''
const isCommandLine = (value: unknown): value is string[] =>
  isBoundedList(value, 2000, isWord) && isFilledWord(value[0])

/** Where the person's own terminal finds it. */
async function find(programs: PersonPrograms, name: string, folder: string): Promise<FoundProgram | null> {
  const search = async () => {
    const known = await programs.environment()
    // A login shell may begin with a path of its own, and forget that of the desktop.
    const searchPath = [known.PATH, process.env.PATH].filter(Boolean).join(delimiter)
    const path = findProgram(name, folder, searchPath)
    return path === null ? null : { path, environment: { ...known, PATH: searchPath } }
  }
  const isNew = async () => !name.includes('/') && (await programs.find(name)) !== null
  return (await search()) ?? ((await isNew()) ? search() : null)
}

async function requireProgram(programs: PersonPrograms, name: string, folder: string): Promise<FoundProgram> {
  const program = await find(programs, name, folder)
  if (!program) throw new Error(`${name} is not installed on this computer`)
  return program
}

function checkMembers(parameters: JsonObject, members: readonly string[]): void {
  // Whoever names something that we don't know expects it to matter.
  if (!hasOnlyMembers(parameters, members)) throw new Error(refused)
}

/** `names` of programs; gives the path of each, null for one that is not installed. */
function which(parameters: JsonObject, programs: PersonPrograms): PreparedCommand {
  checkMembers(parameters, ['names', 'cwd'])
  const { names } = parameters
  if (!isBoundedList(names, 100, isFilledWord)) throw new Error(refused)
  return async (folder) => {
    const found = await Promise.all(
      names.map(async (name) => [name, (await find(programs, name, folder))?.path ?? null] as const),
    )
    return { programs: Object.fromEntries(found) }
  }
}

/** Gives what `system.run` takes as `systemRunPlan`: the same command, bound to the program that it means now. */
function prepare(parameters: JsonObject, programs: PersonPrograms): PreparedCommand {
  checkMembers(parameters, ['command', 'cwd'])
  const { command } = parameters
  if (!isCommandLine(command)) throw new Error(refused)
  return async (folder) => {
    const { path: program } = await requireProgram(programs, command[0]!, folder)
    return { systemRunPlan: { command, cwd: folder, program } }
  }
}

function isPlanFor(plan: unknown, command: readonly string[]): plan is { program: string } {
  return (
    isObject(plan) &&
    hasOnlyMembers(plan, ['command', 'cwd', 'program']) &&
    isFilledWord(plan.program) &&
    JSON.stringify(plan.command) === JSON.stringify(command)
  )
}

/** `command`, a program with its arguments, runs without a shell for at most `timeoutMs`. */
function run(parameters: JsonObject, programs: PersonPrograms): PreparedCommand {
  checkMembers(parameters, ['command', 'cwd', 'timeoutMs', 'systemRunPlan'])
  const { command, timeoutMs = usualLimitMs, systemRunPlan: plan } = parameters
  const isValid =
    isCommandLine(command) &&
    isSafeCount(timeoutMs) &&
    timeoutMs >= 1 &&
    timeoutMs <= longestLimitMs &&
    (plan === undefined || isPlanFor(plan, command))
  if (!isValid) throw new Error(refused)
  return async (folder, signal) => {
    const { path: program, environment } = await requireProgram(programs, command[0]!, folder)
    if (plan !== undefined && plan.program !== program) throw new Error('Native command plan changed its program')
    const args = command.slice(1)
    return { ...(await runProgram({ program, args, folder, environment, limitMs: timeoutMs, signal })) }
  }
}

type Prepare = (parameters: JsonObject, programs: PersonPrograms) => PreparedCommand

/** What this computer does for agents. */
const commands: Readonly<Record<SystemCommand, Prepare>> = {
  'system.which': which,
  'system.run.prepare': prepare,
  'system.run': run,
}
export const systemCommands = new Map(Object.entries(commands))
