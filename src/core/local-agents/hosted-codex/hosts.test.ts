import { mkdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { digestOf } from '#machine/digest.ts'
import type { LocalHostRequester } from '#shared/local-agents/methods.ts'
import { createSignInHolder } from '../../service/credentials.ts'
import { makeTemporaryFolder } from '../../testing/temporary-folder.ts'
import { createHostedCodexHosts } from './hosts.ts'
import { requestHostedCodex } from './requests.ts'

const changed = 'The signed-in Orlet workspace changed'
const ada = { token: 'a', userId: 'ada', organizationId: 'org' }
const scope = { organizationId: 'org', generation: 1 }

/** Hosts whose start and end can be held up, and which write down what reaches them. */
async function createHosts() {
  const state = { session: createSignInHolder(), generation: 1, started: Promise.resolve() }
  state.session.replace(ada)
  const asked: unknown[] = []
  const log: string[] = []
  let refusesToEnd = false
  const thread = { id: 't', agentId: 'o', name: 'T', runtime: { kind: 'codex' }, draft: '', nativeId: 'native' }
  const host = {
    request: async (_: string, input: unknown) => {
      asked.push(input)
      return thread
    },
  } as unknown as LocalHostRequester
  const folder = await makeTemporaryFolder()
  const hosts = createHostedCodexHosts({
    folder,
    origin: 'https://quillmar.example',
    credentials: state.session.read,
    generation: () => state.generation,
    open(profile) {
      const name = profile.slice(folder.length + 1, folder.length + 5)
      log.push(`open ${name}`)
      return {
        host,
        ensureRunning: () => state.started,
        async shutdown() {
          if (refusesToEnd) throw new Error('It does not end')
          log.push(`close ${name}`)
        },
        resume: () => undefined,
      }
    },
  })
  return { folder, hosts, state, asked, log, refuseToEnd: (yes: boolean) => (refusesToEnd = yes) }
}

test('nothing reaches another sign-in, also when it was waiting for its host', async () => {
  const { hosts, state, asked } = await createHosts()
  for (const other of [
    { organizationId: 'other', generation: 1 },
    { organizationId: 'org', generation: 0 },
  ])
    expect(() => hosts.bind(other)).toThrow(changed)

  const start = Promise.withResolvers<void>()
  state.started = start.promise
  const waiting = hosts.bind(scope).withClient((host) => host.request('roster'))
  state.session.replace(ada)
  start.resolve()
  await expect(waiting).rejects.toThrow(changed)
  expect(asked).toEqual([])

  state.session.replace(null)
  expect(() => hosts.bind({ ...scope, generation: 2 })).toThrow(changed)
})

test('one host at a time: another person’s begins only once the old one has ended', async () => {
  const { hosts, state, log, refuseToEnd } = await createHosts()
  const use = async () => hosts.bind(scope).withClient(async () => 'answer')
  expect(await use()).toBe('answer')
  refuseToEnd(true)
  await expect(hosts.close()).rejects.toThrow('It does not end')
  await expect(use()).rejects.toThrow(changed)

  hosts.resume()
  state.session.replace({ ...ada, userId: 'bo' })
  await expect(use()).rejects.toThrow('It does not end')
  refuseToEnd(false)
  expect(await use()).toBe('answer')
  const [first, , last] = log
  expect(log).toEqual([first, first!.replace('open', 'close'), last])
  expect(last).not.toBe(first)
})

test('a host is started only for conversations, and a link only with what this computer knows of it', async () => {
  const { folder, hosts, asked, log } = await createHosts()
  const binding = hosts.bind(scope)
  const device = { deviceId: 'd', userId: 'ada', organizationId: 'org' }
  const ask = (method: string, input?: object, relay: object | null = null) =>
    requestHostedCodex({
      ...{ binding, orletId: 'o', call: { method, input } },
      device: () => ({ ...device, codexRelay: async (thread, source) => relay && { ...relay, thread, source } }),
    })
  expect(await ask('threads')).toEqual([])
  expect(log).toEqual([])

  const link = { threadId: 't', nativeId: 'native', sourceId: 'local.1' }
  await expect(ask('link', link)).rejects.toThrow('Could not confirm Relay on this computer.')
  await ask('link', link, { saved: 1 })
  expect(asked.at(-1)).toEqual({
    orletId: 'o',
    call: { method: 'link', input: link },
    relay: { saved: 1, thread: 'native', source: 'local.1' },
  })
  await ask('submit', { threadId: 't' }, { saved: 1 })
  expect(asked.at(-1)).not.toHaveProperty('relay')

  await hosts.close()
  hosts.resume()
  const profile = join(folder, digestOf(JSON.stringify(['https://quillmar.example', 'ada', 'org'])))
  await mkdir(profile)
  await writeFile(join(profile, 'catalog.sqlite'), '')
  expect(await hosts.bind(scope).hasConversations()).toBe(true)
})
