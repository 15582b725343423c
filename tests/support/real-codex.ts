import { execFile, spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises'
import { dirname, join, resolve } from 'node:path'
import { promisify } from 'node:util'
import { onTestFinished, vi } from 'vitest'
import { createHostProfile } from '#runtime/testing/host-process.ts'
import { endProcessesOf } from './processes-of.ts'
import { joinRunningCodex, startCodex } from '#runtime/local-host/codex/connection.ts'
import { type ModelAnswer, type ModelQuestion, startModelServer } from '#runtime/testing/model-server.ts'

const run = promisify(execFile)
const folder = resolve(import.meta.dirname, '../codex')
const programs = join(folder, 'node_modules', '.bin')

/** Installs Codex where only these tests find it. Gives the reason why it cannot work here, or null. */
export async function prepareCodex(): Promise<string | null> {
  try {
    await run('unshare', ['--user', '--map-root-user', 'true'])
  } catch {
    return 'Codex runs no commands here: this machine has no user namespaces'
  }
  // Several files of tests begin at once, and only one may install.
  const install = '[ -e node_modules/.bin/codex ] || npm ci --no-audit --no-fund'
  try {
    await run('flock', ['package.json', 'sh', '-c', install], { cwd: folder, timeout: 240_000 })
  } catch (error) {
    return `Codex could not be installed: ${(error as Error).message.slice(0, 300)}`
  }
  return null
}

/** What the person's last message asks the model to do, or the text itself. */
export function obey({ body }: ModelQuestion): ModelAnswer {
  const last = body.input.at(-1)
  if (last?.type?.endsWith('_output')) return { pieces: [`The tool said: ${JSON.stringify(last)}`] }
  const content = body.input.findLast(({ role }) => role === 'user')?.content as readonly { text?: string }[]
  const said = content.at(-1)?.text ?? ''
  const [, order, rest = said] = /^(run|write|slowly|status): (.*)/.exec(said) ?? []
  const pieces = rest.split(/(?<=\s)/)
  if (order === 'status') return { status: Number(rest) }
  if (order === 'run') return { pieces: ['Let me see.'], call: { name: 'exec_command', arguments: { cmd: rest } } }
  if (order === 'write') {
    const text = `*** Begin Patch\n*** Add File: ${rest}\n+written\n*** End Patch\n`
    return { call: { name: 'apply_patch', text } }
  }
  return { pieces, everyMs: order === 'slowly' ? 100 : 0 }
}

/** A person with Codex on their computer, and a host of Local agents that nobody has told about it. */
export async function createCodexPerson(answer: (question: ModelQuestion) => ModelAnswer = obey) {
  const model = await startModelServer(answer)
  // Not the temporary folder, where Codex refuses a home and lets every command write. A socket lies deep in it, and its
  // path must be short.
  const home = await mkdtemp('/var/tmp/quillmar-')
  const project = join(home, 'project')
  const codexHome = join(home, '.codex')
  await mkdir(project)
  await mkdir(codexHome)
  const provider = `
[model_providers.here]
name = "This computer"
base_url = "${model.endpoint}"
wire_api = "responses"
stream_max_retries = 1
request_max_retries = 0
`
  const configure = (settings: string) => writeFile(join(codexHome, 'config.toml'), `${settings}\n${provider}`)
  const install = (path: string) =>
    writeFile(join(home, '.bash_profile'), `export PATH="${path}:${dirname(process.execPath)}:/usr/bin:/bin"`)
  await configure(`model_provider = "here"\n[projects."${project}"]\ntrust_level = "trusted"`)
  await install(programs)

  // Registered first, so it runs last: the hosts are gone by then.
  onTestFinished(async () => {
    // A shared server outlives whoever started it.
    await endProcessesOf(home)
    await model.close()
    await rm(home, { recursive: true, force: true, maxRetries: 20, retryDelay: 100 })
  })
  const host = await createHostProfile({
    ...{ HOME: home, SHELL: '/bin/bash' },
    ...{ OPENAI_API_KEY: 'sk-not-for-codex', QUILLMAR_SECRET: 'hidden' },
  })
  const hostProcess = await host.start()
  return {
    hostProcess,
    ...{ ...host, model, home, project, programs, configure, install },
    /** The server that other programs of the person's can join. */
    async startShared(): Promise<{ kill(): Promise<void> }> {
      const child = spawn(join(programs, 'codex'), ['app-server', '--listen', 'unix://'], {
        ...{ cwd: project, stdio: 'ignore', env: { HOME: home, PATH: process.env.PATH }, detached: true },
      })
      await vi.waitFor(async () => (await joinRunningCodex({ HOME: home })).close(), 20_000)
      return {
        async kill() {
          process.kill(-child.pid!, 'SIGKILL')
          await once(child, 'exit')
        },
      }
    },
    /** A server like those that the person's terminal and editor have. */
    startOther: () =>
      startCodex({ path: join(programs, 'codex'), environment: { HOME: home, PATH: process.env.PATH! } }),
  }
}

export type CodexPerson = Awaited<ReturnType<typeof createCodexPerson>>
