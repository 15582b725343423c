import { spawn } from 'node:child_process'
import type { LocalRuntimeStatus } from '#shared/local-agents/records.ts'
import type { FoundProgram, PersonPrograms } from '../native/person-environment.ts'

const answerLimitMs = 15_000

/** Null when it does not answer. */
export function isSignedIn({ path, environment }: FoundProgram): Promise<boolean | null> {
  return new Promise((resolve) => {
    const child = spawn(path, ['auth', 'status'], {
      ...{ env: environment, stdio: 'ignore', timeout: answerLimitMs, killSignal: 'SIGKILL' },
    })
    child.once('error', () => resolve(null)).once('exit', (code) => resolve(code === null ? null : code === 0))
  })
}

/** Whether Claude Code can work here. It lists no models. */
export async function readClaudeStatus(programs: PersonPrograms): Promise<LocalRuntimeStatus> {
  const program = await programs.find('claude', { isFresh: true })
  if (!program) return { status: 'missing', models: [] }
  const isReady = await isSignedIn(program)
  return { status: isReady === null ? 'unavailable' : isReady ? 'ready' : 'sign-in-required', models: [] }
}
