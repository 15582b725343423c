import { hasOnlyMembers, isBoundedList, isObject, isSafeCount, type JsonObject } from '#shared/checks.ts'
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

function requireProgram(name: string, folder: string): string {
  const program = findProgram(name, folder)
  if (!program) throw new Error(`${name} is not installed on this computer`)
  return program
}

function checkMembers(parameters: JsonObject, members: readonly string[]): void {
  // Whoever names something that we don't know expects it to matter.
  if (!hasOnlyMembers(parameters, members)) throw new Error(refused)
}

/** `names` of programs; gives the path of each, null for one that is not installed. */
function which(parameters: JsonObject): PreparedCommand {
  checkMembers(parameters, ['names', 'cwd'])
  const { names } = parameters
  if (!isBoundedList(names, 100, isFilledWord)) throw new Error(refused)
  return async (folder) => ({ programs: Object.fromEntries(names.map((name) => [name, findProgram(name, folder)])) })
}

/** Gives what `system.run` takes as `systemRunPlan`: the same command, bound to the program that it means now. */
function prepare(parameters: JsonObject): PreparedCommand {
  checkMembers(parameters, ['command', 'cwd'])
  const { command } = parameters
  if (!isCommandLine(command)) throw new Error(refused)
  return async (folder) => ({
    systemRunPlan: { command, cwd: folder, program: requireProgram(command[0]!, folder) },
  })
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
function run(parameters: JsonObject): PreparedCommand {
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
    const program = requireProgram(command[0]!, folder)
    if (plan !== undefined && plan.program !== program) throw new Error('Native command plan changed its program')
    return { ...(await runProgram({ program, args: command.slice(1), folder, limitMs: timeoutMs, signal })) }
  }
}

/** What this computer does for agents. */
const commands: Readonly<Record<SystemCommand, (parameters: JsonObject) => PreparedCommand>> = {
  'system.which': which,
  'system.run.prepare': prepare,
  'system.run': run,
}
export const systemCommands = new Map(Object.entries(commands))
