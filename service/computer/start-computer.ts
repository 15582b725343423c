import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import { findExecutable } from '#platform/linux/find-chromium.ts'

export interface RunningComputer {
  /** Where its sockets are, such as `127.0.0.1:4711`. */
  readonly host: string
  /** Settles when it is off, however that came. */
  readonly ended: Promise<unknown>
  close(): Promise<void>
}

/** The Debian packages without which no computer can run here. */
export function missingComputerPackages(): string[] {
  const needs = { 'tigervnc-standalone-server': 'Xtigervnc', openbox: 'openbox' }
  return Object.entries(needs).flatMap(([name, program]) => (findExecutable(program) ? [] : [name]))
}

export async function startComputer(): Promise<RunningComputer> {
  const program = spawn(process.execPath, [join(import.meta.dirname, 'program.ts')], {
    // In a session of its own, so that Ctrl+C does not end it under the application that still shows it.
    detached: true,
    stdio: ['pipe', 'pipe', 'inherit'],
  })
  const ended = once(program, 'exit')
  const host = await new Promise<string>((resolve, reject) => {
    program.once('error', reject)
    program.once('exit', () => reject(new Error('The computer did not start.')))
    createInterface({ input: program.stdout }).once('line', resolve)
  })
  return {
    host,
    ended,
    async close() {
      program.stdin.end()
      await ended
    },
  }
}
