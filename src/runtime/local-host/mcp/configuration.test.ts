import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { makeTemporaryFolder } from '#machine/testing/temporary-folder.ts'
import { readMcpServers } from './configuration.ts'

test('a server gets its port and its key, also where one of them stands without quotes', async () => {
  const file = join(await makeTemporaryFolder(), 'mcp.json')
  const env = { PORT: 3000, KEY: 'secret', UNSET: null }
  await writeFile(file, JSON.stringify({ servers: { tides: { command: 'tides', args: ['--port', 3000], env } } }))
  expect(await readMcpServers(file)).toMatchObject([
    { way: { args: ['--port', '3000'], env: { PORT: '3000', KEY: 'secret' } } },
  ])
})
