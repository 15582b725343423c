import { expect, test } from 'vitest'
import { TavApiError } from '#shared/api-error.ts'
import type { JsonObject } from '#shared/checks.ts'
import type { ApiClient } from '#ui/state/api/api-client.ts'
import type { WorkspaceCache } from '#ui/state/cache/types.ts'
import { createScriptedWorkspace } from '#ui/state/cache/testing/scripted-workspace.ts'
import { threadStarterFor } from './thread-starter.ts'

type Answer = Error | { thread: { id: string } }

/** The disk outlives the application; each start of it has its own starter. */
function createDisk() {
  let creation: JsonObject | null = null
  const unfinished = new Map<string, unknown>()
  const keys: string[] = []
  const start = (...answers: Answer[]) => {
    const createThread = async ({ key }: { key: string }) => {
      keys.push(key)
      const answer = answers.shift()!
      if (answer instanceof Error) throw answer
      return answer
    }
    const computeStore = () => ({
      read: () => creation,
      readChoices: () => null,
      write: async (next: object | null) => void (creation = next && (structuredClone(next) as JsonObject)),
      writeChoices: async () => undefined,
    })
    return threadStarterFor({
      api: { conversations: { createThread } } as unknown as ApiClient,
      data: { computeStore, viewGeneration: () => 0, unfinished } as unknown as WorkspaceCache,
      organizationId: 'org_1',
      agentId: 'agent_1',
      viewerId: 'user_1',
    })
  }
  return { keys, start, saved: () => creation }
}

const refusal = new TavApiError('Not there.', { status: 422, errors: null, body: null })
const body = { message: 'Compare the maps' }

test('a thread is tried again under its key, and a refused one gives its message back', async () => {
  const { keys, start, saved } = createDisk()
  const first = start(new Error('The line is cut'))
  first.write(body.message)
  expect(await first.start(body)).toBeNull()
  expect(first.getSnapshot()).toMatchObject({ text: '', attempt: { body }, error: 'The line is cut' })

  const second = start(refusal)
  expect(second.getSnapshot().attempt?.body).toEqual(body)
  expect(await second.start(body)).toBeNull()
  expect(second.getSnapshot()).toMatchObject({ text: body.message, attempt: null, error: 'Not there.' })
  expect([keys[0] === keys[1], saved()]).toEqual([true, null])
})

test('whoever starts over has the message in the field again', async () => {
  const { start, saved } = createDisk()
  const starter = start(new Error('The line is cut'), { thread: { id: 'thread_1' } })
  await starter.start(body)
  await starter.startOver()
  expect([starter.getSnapshot().text, saved()]).toEqual([body.message, null])
  expect(await starter.start(body)).toBe('thread_1')
  expect([starter.getSnapshot().text, saved()]).toEqual(['', null])
})

test('an agent whose access was gone for a while takes new threads again', async () => {
  await using workspace = await createScriptedWorkspace({})
  const { cache: data } = workspace
  const conversations = { createThread: async () => ({ thread: { id: 'thread_1' } }) }
  const api = { conversations } as unknown as ApiClient
  const start = () =>
    threadStarterFor({ api, data, organizationId: 'org_1', agentId: 'agent_1', viewerId: 'user_1' }).start(body)
  expect(await start()).toBe('thread_1')
  await data.forgetAgent('agent_1')
  expect(await start()).toBe('thread_1')
})
