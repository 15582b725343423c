import { readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { expect, test, vi } from 'vitest'
import { makeTemporaryFolder } from '../testing/temporary-folder.ts'
import { openOperationJournal } from './journal.ts'

const scope = { organizationId: 'org_tern', deviceId: 'device_registration_1', pairingGeneration: 1 }
const operation = (id: string) => ({
  ...scope,
  operationId: id,
  invocationId: `invocation-${id}`,
  requestHash: 'a'.repeat(64),
})

test('an operation runs once, and none stays open for ever', async () => {
  const path = join(await makeTemporaryFolder(), 'operations.sqlite')
  const journal = await openOperationJournal(path)
  const [first, second, third] = ['1', '2', '3'].map(operation) as [ReturnType<typeof operation>, any, any]
  expect(journal.accept(first)).toMatchObject({ fresh: true, receipt: { ...first, state: 'accepted' } })
  expect(journal.accept(first)).toMatchObject({ fresh: false })
  expect(() => journal.accept({ ...first, invocationId: 'other' })).toThrow('with a different native invocation')
  journal.start(first)
  expect(() => journal.start(first)).toThrow('Operation cannot be dispatched')
  journal.finish(first, 'completed')
  journal.accept(second)
  journal.start(second)
  journal.accept(third)
  await expect(openOperationJournal(path, 50)).rejects.toThrow('database is locked')
  journal.close()
  expect(() => journal.counts(scope)).toThrow('Operation journal is closed')

  const next = await openOperationJournal(path)
  expect(next.counts(scope)).toEqual({ completed: 1, unknown: 1, cancelled: 1 })
  expect(() => next.finish(second, 'completed')).toThrow('Operation cannot settle')

  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 8 * 24 * 60 * 60 * 1000 })
  next.accept(operation('4'))
  vi.useRealTimers()
  expect(next.counts(scope)).toEqual({ unknown: 1, accepted: 1 })
  next.close()

  const database = new DatabaseSync(path)
  database.exec(`
    WITH RECURSIVE numbers(number) AS (SELECT 1 UNION ALL SELECT number + 1 FROM numbers WHERE number < 9998)
    INSERT INTO operations SELECT number, organization_id, device_id, pairing_generation, number, invocation_id,
      request_hash, 'completed', accepted_at, updated_at + number FROM operations, numbers WHERE state = 'unknown'
  `)
  database.close()
  const full = await openOperationJournal(path)
  expect(full.accept(operation('5'))).toMatchObject({ fresh: true })
  expect(full.counts(scope)).toEqual({ completed: 9998, cancelled: 1, accepted: 1 })
  full.close()

  await writeFile(path, 'no database'.repeat(1000))
  const renewed = await openOperationJournal(path)
  expect(renewed.counts(scope)).toEqual({})
  renewed.close()
})

test('a journal with a damaged index gives way to one that takes operations', async () => {
  const path = join(await makeTemporaryFolder(), 'operations.sqlite')
  const journal = await openOperationJournal(path)
  journal.close()
  const database = new DatabaseSync(path)
  const { rootpage } = database
    .prepare(`SELECT rootpage FROM sqlite_schema WHERE name = 'sqlite_autoindex_operations_1'`)
    .get()!
  database.close()
  const content = await readFile(path)
  await writeFile(path, content.fill(0xff, (Number(rootpage) - 1) * 4096, Number(rootpage) * 4096))

  const next = await openOperationJournal(path)
  expect(next.accept(operation('1'))).toMatchObject({ fresh: true })
  next.close()
})

test('of several who find the journal damaged at once, none takes away what another has written', async () => {
  // How they meet differs from time to time.
  for (let round = 0; round < 10; round++) {
    const path = join(await makeTemporaryFolder(), 'operations.sqlite')
    // What they take turns by may be damaged too.
    for (const file of [path, `${path}.repair`]) await writeFile(file, 'no database'.repeat(1000))
    const write = async (_: unknown, index: number) => {
      const journal = await openOperationJournal(path, 10_000)
      journal.accept(operation(`${index}`))
      journal.close()
    }
    await Promise.all(Array.from({ length: 8 }, write))
    const journal = await openOperationJournal(path)
    expect(journal.counts(scope)).toEqual({ cancelled: 8 })
    journal.close()
  }
})
