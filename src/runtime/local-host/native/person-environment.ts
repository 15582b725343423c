import { spawn } from 'node:child_process'
import { constants } from 'node:fs'
import { access, stat } from 'node:fs/promises'
import { delimiter, join } from 'node:path'
import { singleFlight } from '#shared/single-flight.ts'
import { killGroup } from './end-process.ts'

export type Environment = Readonly<Record<string, string>>

/** Commands of a model see the whole environment of their program, so only these names go in. */
const passedOn = [
  ...['PATH', 'HOME', 'USER', 'LOGNAME', 'SHELL', 'LANG', 'LC_ALL', 'TMPDIR', 'CODEX_HOME', 'CLAUDE_CONFIG_DIR'],
  ...['HTTPS_PROXY', 'HTTP_PROXY', 'NO_PROXY', 'https_proxy', 'http_proxy', 'no_proxy'],
  ...['SSL_CERT_FILE', 'SSL_CERT_DIR', 'NODE_EXTRA_CA_CERTS'],
]

export const withoutSecrets = (environment: NodeJS.ProcessEnv): Environment =>
  Object.fromEntries(passedOn.flatMap((name) => (environment[name] ? [[name, environment[name]]] : [])))

/** After a login, or with many tools to set up, a shell needs several seconds. */
const answerLimitMs = 20_000
const marker = '--- environment of the person ---'
const question = `printf '%s' '${marker}'; /usr/bin/env -0; printf '%s' '${marker}'`

/** Null when the shell does not answer. What it says itself, before or after, does not matter. */
function askLoginShell(own: Environment): Promise<Environment | null> {
  return new Promise((resolve) => {
    const shell = spawn(own.SHELL ?? '/bin/sh', ['-lic', question], {
      env: own,
      stdio: ['ignore', 'pipe', 'ignore'],
      // With a terminal of ours, an interactive shell would take it over.
      detached: true,
    })
    let said = ''
    function finish(): void {
      clearTimeout(timer)
      shell.stdout.destroy()
      const [, answer, rest] = said.split(marker)
      if (answer === undefined || rest === undefined) return resolve(null)
      const pairs = answer
        .split('\0')
        .map((line) => [line.slice(0, line.indexOf('=')), line.slice(line.indexOf('=') + 1)])
      resolve(withoutSecrets(Object.fromEntries(pairs) as NodeJS.ProcessEnv))
    }
    const timer = setTimeout(() => {
      // The shell itself may have ended, and only what it has left behind keeps the line open.
      killGroup(shell, 'SIGKILL')
      finish()
    }, answerLimitMs)
    shell.stdout.setEncoding('utf8').on('data', (piece: string) => {
      said += piece
      // Something that the shell has left running may keep the line open.
      if (said.split(marker).length > 2) finish()
    })
    shell.once('error', finish).once('close', finish)
  })
}

export interface FoundProgram {
  readonly path: string
  readonly environment: Environment
}

async function search(name: string, environment: Environment): Promise<FoundProgram | null> {
  for (const folder of (environment.PATH ?? '').split(delimiter).filter(Boolean)) {
    const path = join(folder, name)
    const isProgram = await Promise.all([stat(path), access(path, constants.X_OK)]).then(
      ([found]) => found.isFile(),
      () => false,
    )
    if (isProgram) return { path, environment }
  }
  return null
}

export interface PersonPrograms {
  /** What the person's own terminal gives to a program, but for their secrets. */
  environment(): Promise<Environment>
  find(name: string, options?: { readonly isFresh?: boolean }): Promise<FoundProgram | null>
}

/**
 * Finds programs where the person's own terminal finds them: what a desktop starts has a shorter path. Remembers what
 * the terminal said until somebody wants to know afresh, or a program is missing.
 */
export function createPersonPrograms(): PersonPrograms {
  let known: Environment | null = null

  const ask = singleFlight(async () => {
    const own = withoutSecrets(process.env)
    return (known = (await askLoginShell(own)) ?? own)
  })

  return {
    environment: async () => known ?? (await ask()),
    async find(name, { isFresh = false } = {}) {
      const found = known && !isFresh ? await search(name, known) : null
      return found ?? search(name, await ask())
    },
  }
}
