import { execFile } from 'node:child_process'
import { promisify } from 'node:util'

const run = promisify(execFile)

/** Command lines of everything that works on the folder, but for the search itself. */
export async function processesOf(folder: string): Promise<string[]> {
  const { stdout } = await run('ps', ['-eo', 'pid=,args='])
  return stdout.split('\n').filter((line) => line.includes(folder))
}

/** Also those that outlive an application that was killed. */
export async function endProcessesOf(folder: string): Promise<void> {
  for (const line of await processesOf(folder)) {
    try {
      process.kill(Number.parseInt(line, 10), 'SIGKILL')
    } catch {
      // It has ended by itself.
    }
  }
}
