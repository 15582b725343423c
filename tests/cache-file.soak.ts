import { readdir } from 'node:fs/promises'
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { setTimeout as pause } from 'node:timers/promises'
import { expect, test, vi } from 'vitest'
import type { DesktopBridge } from '#bridge/operations.ts'
import { cacheScopeKey } from '#shared/keys.ts'
import { buildHouse, call } from './support/house.ts'

const rounds = 15
/** Whether a row is lost says nothing of the pace. */
const patienceMs = 300_000

test('hard kills under load leave the cache file sound, with every row that was confirmed', async () => {
  const house = await buildHouse()
  const confirmed = new Set<string>()
  for (let round = 0; round < rounds; round++) {
    const application = await house.start()
    application.page.setDefaultTimeout(patienceMs)
    if (round === 0) await call(application, 'signIn')
    const { page } = application
    await page.getByRole('textbox', { name: 'Message Juniper' }).waitFor()
    const before = confirmed.size
    page.on('console', (message) => {
      const [, id] = /^confirmed (.+)$/.exec(message.text()) ?? []
      if (id) confirmed.add(id)
    })
    const writing = page.evaluate(
      async ([scopeKey, name]) => {
        const { quillmar } = globalThis as unknown as { quillmar: DesktopBridge }
        const write = async (id: string) => {
          const change = { collection: 'soak', version: 1, put: [{ id }], remove: [], replace: false }
          const answer = await quillmar.cacheRequest(scopeKey, { kind: 'write', ...change })
          if (answer.ok) console.log(`confirmed ${id}`)
        }
        for (let turn = 0; ; turn++) await Promise.all([0, 1, 2, 3].map((lane) => write(`${name}-${turn}-${lane}`)))
      },
      [cacheScopeKey('usr_ada', 'org_tern'), `round-${round}`] as const,
    )
    // Ends with its page.
    writing.catch(() => undefined)
    await vi.waitFor(() => expect(confirmed.size).toBeGreaterThan(before + 100), patienceMs)
    await pause((round * 53) % 200)
    await application.kill()
  }

  const folder = join(house.dataFolder, 'Quillmar Dev', 'cache')
  const [file, ...others] = (await readdir(folder)).filter((name) => name.endsWith('.sqlite'))
  expect(others).toEqual([])
  const database = new DatabaseSync(join(folder, file!))
  expect(database.prepare('PRAGMA integrity_check').get()).toMatchObject({ integrity_check: 'ok' })
  const rows = database.prepare("SELECT id FROM rows WHERE collection = 'soak'").all()
  database.close()
  const stored = new Set(rows.map(({ id }) => id))
  console.log(`${rounds} kills, ${confirmed.size} confirmed rows`)
  expect([...confirmed].filter((id) => !stored.has(id))).toEqual([])
})
