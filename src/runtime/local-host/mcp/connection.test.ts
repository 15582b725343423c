import { expect, test, vi } from 'vitest'
import { connectTo } from './connection.ts'
import { secureFetch } from './sign-in-store.ts'

test.each([
  ['https://tools.example/mcp', 'Bearer secret', 'This server needs a sign-in'],
  ['http://tools.example/mcp', null, 'Error POSTing to endpoint'],
])('the person’s sign-in at %s is used only where nobody can read it', async (url, sent, failure) => {
  const fetch = vi.fn<typeof globalThis.fetch>(async () => new Response(null, { status: 401 }))
  vi.stubGlobal('fetch', fetch)
  const signIns = { find: () => ({ tokens: { access_token: 'secret' } }), renew: async () => null }
  const way = { kind: 'web', url, headers: {}, isOld: false } as const
  await expect(connectTo(way, signIns as any, null as any, () => undefined)).rejects.toThrow(failure)
  expect(new Headers(fetch.mock.calls[0]![1]?.headers).get('authorization')).toBe(sent)
})

test('a sign-in whose server never ends its answer is given up', async () => {
  let left = 100
  const body = new ReadableStream({
    pull: (stream) => (left-- > 0 ? stream.enqueue(new Uint8Array(1024 * 1024)) : stream.close()),
  })
  vi.stubGlobal('fetch', async () => new Response(body))
  const answer = await secureFetch('https://sign-in.example/token')
  await expect(answer.bytes().then(({ length }) => length)).rejects.toThrow('too large')
})
