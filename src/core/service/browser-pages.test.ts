import { expect, test } from 'vitest'
import { checkIntegrationAuthorizationUrl, checkWebPath } from './browser-pages.ts'

const origin = 'https://service.example'

test('a path stays on the service', () => {
  expect(checkWebPath('/a/b?c=d', origin)).toBe(`${origin}/a/b?c=d`)
  for (const path of [null, 'a', '//other.example', '/\\other.example', '/\t/other.example', '/\n\\other.example']) {
    expect(() => checkWebPath(path, origin), String(path)).toThrow('Invalid Quillmar path')
  }
})

test.each([
  ['https://store.example/a', 3, null],
  ['http://127.0.0.1:9000/a', 3, null],
  ['http://store.example/a', 3, 'App authorization requires HTTPS'],
  ['file:///etc/passwd', 3, 'Unsupported browser URL'],
  ['https://store.example/a', 2, 'Sign-in changed. Open the store again to connect.'],
])('authorization at %s of generation %i', (url, generation, refusal) => {
  const check = () => checkIntegrationAuthorizationUrl({ url, generation }, 3, true)
  if (refusal) expect(check).toThrow(refusal)
  else expect(check()).toBe(url)
})
