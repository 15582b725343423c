import { spawn } from 'node:child_process'

/** Runs a command to its end; rejects when it fails. */
export function runStep(command: string, args: readonly string[], env: NodeJS.ProcessEnv = {}): Promise<void> {
  return new Promise((resolve, reject) => {
    const step = spawn(command, args, { stdio: 'inherit', env: { ...process.env, ...env } })
    step.once('error', reject)
    step.once('exit', (code, signal) => {
      if (code === 0) resolve()
      else reject(new Error(`${command} ${args.join(' ')} ended with ${code ?? signal}`))
    })
  })
}
