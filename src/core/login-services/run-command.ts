import { execFile } from 'node:child_process'

export interface CommandResult {
  /** Null when the program could not be started, or did not end in time. */
  readonly code: number | null
  readonly stdout: string
}

export type RunCommand = (program: string, args: readonly string[]) => Promise<CommandResult>

const limitMs = 30_000

/** Runs a program of the system, without a shell. It never fails: what went wrong is the code. */
export const runCommand: RunCommand = (program, args) =>
  new Promise((resolve) => {
    execFile(program, args, { timeout: limitMs, windowsHide: true }, (error, stdout) => {
      const code = error ? error.code : 0
      resolve({ code: typeof code === 'number' ? code : null, stdout })
    })
  })
