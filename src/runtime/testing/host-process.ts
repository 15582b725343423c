import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { onTestFinished } from 'vitest'
import { createLocalHostClient, waitForLocalHost } from '#machine/local-agents/client.ts'
import { type LocalProfile, resolveLocalProfile } from '#machine/local-agents/profile.ts'
import { pause } from '#shared/clock.ts'
import type { LocalHostRequester } from '#shared/local-agents/methods.ts'
import type { LocalConversationRecord, LocalHistory } from '#shared/local-agents/records.ts'

const program = fileURLToPath(new URL('../main.ts', import.meta.url))

export interface HostProfile {
  readonly profile: LocalProfile
  readonly client: LocalHostRequester
  /** Starts a process without waiting for it. */
  spawn(build?: string, ...switches: string[]): ChildProcess
  /** Starts one and waits until it answers. */
  start(build?: string): Promise<ChildProcess>
  kill(process: ChildProcess): Promise<void>
}

/** A folder of its own with real host processes, all gone after the test. */
export async function createHostProfile(environment: NodeJS.ProcessEnv = {}): Promise<HostProfile> {
  const folder = await mkdtemp(join(tmpdir(), 'quillmar-host-'))
  const profile = await resolveLocalProfile(join(folder, 'local-agents'))
  const client = createLocalHostClient(profile)
  const started = new Set<ChildProcess>()

  const kill = async (child: ChildProcess) => {
    if (child.exitCode !== null || child.signalCode !== null) return
    child.kill('SIGKILL')
    await once(child, 'exit')
  }
  onTestFinished(async () => {
    await Promise.all([...started].map(kill))
    await rm(folder, { recursive: true, force: true })
  })

  const spawnHost = (build = 'build', ...switches: string[]) => {
    const child = spawn(process.execPath, [program, '--standalone-local', profile.directory, build, ...switches], {
      stdio: ['pipe', 'ignore', 'inherit'],
      env: { ...process.env, NODE_OPTIONS: '', ...environment },
    })
    started.add(child)
    return child
  }
  return {
    profile,
    client,
    kill,
    spawn: spawnHost,
    async start(build = 'build') {
      const child = spawnHost(build)
      await waitForLocalHost(client, { build })
      return child
    },
  }
}

/** A conversation of a new agent that thinks with the model behind an address of this computer. */
export async function createConversation(
  client: LocalHostRequester,
  endpoint: string,
): Promise<LocalConversationRecord> {
  const { id, model } = await client.request('saveInference', {
    mode: 'offline',
    endpoint,
    model: 'echo',
    vision: true,
  })
  const agent = await client.request('saveAgent', {
    name: 'Ada',
    folder: tmpdir(),
    runtime: { kind: 'openclaw', inferenceConnectionId: id, model },
  })
  return client.request('createThread', { agentId: agent.id })
}

async function wholeHistory(client: LocalHostRequester, threadId: string): Promise<LocalHistory> {
  let history = await client.request('history', { threadId })
  while (history.next !== null) {
    const { operations, events, ...older } = await client.request('history', { threadId, before: history.next })
    history = { ...older, operations: [...operations, ...history.operations], events: [...events, ...history.events] }
  }
  return history
}

/** The whole conversation, once nothing is left to do in it. */
export async function restingHistory(client: LocalHostRequester, threadId: string): Promise<LocalHistory> {
  for (;;) {
    const history = await wholeHistory(client, threadId)
    if (!history.operations.some(({ status }) => status === 'queued' || status === 'running')) return history
    await pause(30)
  }
}
