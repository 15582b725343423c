import { expect, test } from 'vitest'
import { TavApiError } from '#shared/api-error.ts'
import { createConnectFlow } from '#ui/agent/integrations/connect/connect-flow.ts'
import type { ApiClient } from '#ui/state/api/api-client.ts'
import { type AddMcpServer, addMcpServer, type CustomMcpDraft } from './mcp-draft.ts'

const body = { name: 'Berths', url: 'https://berths.tern.example/mcp', auth_mode: 'API_KEY' } as const

/** A service that gives these answers in turn; a number is the status of a refusal. */
function createAttempt(answers: { create?: number[]; authorize?: number[] }) {
  let draft: CustomMcpDraft | null = { body }
  const keys: string[] = []
  const refuse = (statuses: number[] = []) => {
    const status = statuses.shift()
    if (status) throw new TavApiError('Refused', { status })
  }
  const store = {
    async createCustomMcp({ key }: { key: string }) {
      keys.push(key)
      refuse(answers.create)
      return { id: 'agent_connection_1' }
    },
    async authorize() {
      refuse(answers.authorize)
      return { redirect_url: null }
    },
  }
  const api = { store, personal: store } as unknown as Pick<ApiClient, 'store' | 'personal'>
  const flow = createConnectFlow({
    api,
    organizationId: 'org_tern',
    isCurrent: () => true,
    async openPage(getAddress) {
      await getAddress()
    },
    refresh: async () => undefined,
  })
  const data = {
    storeDrafts: { get: () => draft && { id: 'mcp', value: draft } },
    saveStoreDraft: async (value: CustomMcpDraft) => void (draft = value),
    clearStoreDraft: async () => void (draft = null),
  } as unknown as AddMcpServer['data']
  return {
    keys,
    draft: () => draft,
    attempt: () => addMcpServer({ api, organizationId: 'org_tern', data, flow }).catch(() => undefined),
  }
}

test.each([
  ['a failure that may pass keeps the key', { create: [503] }, true, 1],
  ['a refusal gives the form back', { create: [422] }, false, 2],
  ['a refusal that may mean that the server is there keeps the key', { create: [409] }, true, 1],
  ['a server that is made is not made again', { authorize: [503] }, true, 1],
  ['a server whose sign-in is refused is not made again', { authorize: [422] }, true, 1],
  ['a server that is gone is made anew', { authorize: [404] }, false, 2],
])('%s', async (_, answers, isLocked, keyCount) => {
  const { keys, draft, attempt } = createAttempt(answers)
  await attempt()
  expect(draft()).toEqual(isLocked ? expect.objectContaining({ body, key: keys[0] }) : { body })
  await attempt()
  expect(draft()).toBeNull()
  expect(new Set(keys).size).toBe(keyCount)
})
