import { mkdir, mkdtemp, open as openFile, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { Worker } from 'node:worker_threads'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { type CacheAnswer, type CacheRequest, readCacheRows } from '#shared/cache-protocol.ts'
import { type CacheDriver, createCacheWorkerDriver } from './driver.ts'
import { createCacheHandler, schema } from './handler.ts'

let folder: string
let driver: CacheDriver
const open = () => createCacheWorkerDriver(join(folder, 'cache.sqlite'), schema)

beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'cache-worker-'))
  driver = open()
})

afterEach(async () => {
  await driver.close().catch(() => undefined)
  await rm(folder, { recursive: true, force: true, maxRetries: 5 })
})

const names = async () => (await driver.query<{ name: string }>('SELECT name FROM t ORDER BY name')).map((r) => r.name)

test('a rolled back transaction takes only its own statements with it', async () => {
  await driver.exec('CREATE TABLE t (name TEXT PRIMARY KEY)')
  const gate = Promise.withResolvers<void>()
  const failing = driver.transaction(async (inner) => {
    await inner.run('INSERT INTO t VALUES (?)', ['lost'])
    await gate.promise
    throw new Error('changed my mind')
  })
  // Asked for while the transaction is open, by somebody else.
  const other = driver.run('INSERT INTO t VALUES (?)', ['kept'])
  gate.resolve()
  await expect(failing).rejects.toThrow('changed my mind')
  await other
  expect(await names()).toEqual(['kept'])
})

test('a failed savepoint leaves its outer transaction whole, and a failed commit the queue usable', async () => {
  await driver.exec('CREATE TABLE t (name TEXT PRIMARY KEY)')
  await driver.exec('CREATE TABLE child (of TEXT REFERENCES t (name) DEFERRABLE INITIALLY DEFERRED)')
  await driver.transaction(async () => {
    await driver.run('INSERT INTO t VALUES (?)', ['outer'])
    await driver
      .transaction(async () => {
        await driver.run('INSERT INTO t VALUES (?)', ['inner'])
        await driver.run('INSERT INTO t VALUES (?)', ['inner'])
      })
      .catch(() => undefined)
  })
  expect(await names()).toEqual(['outer'])
  await expect(driver.transaction(() => driver.run('INSERT INTO child VALUES (?)', ['nobody']))).rejects.toThrow(
    'FOREIGN KEY',
  )
  await driver.transaction(() => driver.run('INSERT INTO t VALUES (?)', ['after']))
  expect(await names()).toEqual(['after', 'outer'])
  await expect(driver.run('INSERT INTO t VALUES (?)', [undefined])).rejects.toThrow('Invalid SQLite cache parameter')
})

test('rows of another version are dropped where the service has them, and refused where it has not', async () => {
  const handle = createCacheHandler(driver)
  const put = (collection: string, version: number, ids: string[], replace = false) =>
    handle({ kind: 'write', collection, version, put: ids.map((id) => ({ id })), remove: [], replace })
  const load = async (request: Partial<CacheRequest>) => {
    const answer = await handle({ kind: 'load', version: 1, mode: 'sync-absent', ...request })
    return answer.ok ? readCacheRows(answer.rows).map((row) => row.id) : answer.error.message
  }
  await put('drafts', 1, ['a', 'b'])
  await put('agents', 1, ['a'])
  expect(await load({ collection: 'drafts' })).toEqual(['a', 'b'])
  expect(await load({ collection: 'drafts', version: 2 })).toContain('another version')
  expect(await load({ collection: 'drafts' })).toEqual(['a', 'b'])
  expect(await load({ collection: 'agents', version: 2, mode: 'sync-present' })).toEqual([])
  await put('drafts', 1, [], true)
  expect(await load({ collection: 'drafts' })).toEqual([])
  expect(await handle({ kind: 'drop' })).toMatchObject({ ok: false, error: { message: 'Invalid cache request' } })
})

test('a damaged file is put aside, found at the start or later, and the cache goes on', async () => {
  const path = join(folder, 'cache.sqlite')
  const row = (id: string) => ({ id, text: 'x'.repeat(3000) })
  const put = (ids: string[]): CacheRequest => ({
    kind: 'write',
    collection: 'c',
    version: 1,
    put: ids.map(row),
    remove: [],
    replace: false,
  })
  const load: CacheRequest = { kind: 'load', collection: 'c', version: 1, mode: 'sync-absent' }
  await createCacheHandler(driver)(put(Array.from({ length: 100 }, (_, index) => String(index))))
  await driver.close()

  const file = await openFile(path, 'r+')
  await file.write(Buffer.alloc(200_000, 0xab), 0, 200_000, 8192)
  await file.close()
  driver = open()
  // Whatever keeps the new file away, such as a full disk, may pass.
  await mkdir(`${path}.damaged`)
  expect(await createCacheHandler(driver)(load)).toMatchObject({ ok: false })
  await rm(`${path}.damaged`, { recursive: true })
  expect(await createCacheHandler(driver)(load)).toMatchObject({ ok: true })
  expect(await createCacheHandler(driver)(put(['new']))).toMatchObject({ ok: true })
  await driver.close()

  await writeFile(path, 'no database '.repeat(1000))
  driver = open()
  expect(await createCacheHandler(driver)(put(['newer']))).toMatchObject({ ok: true })
  expect(await driver.query('SELECT id FROM rows')).toEqual([{ id: 'newer' }])
})

test('a worker killed under load leaves a sound file with every row that it confirmed', async () => {
  await driver.close()
  const confirmed: string[] = []
  for (let round = 0; round < 5; round++) {
    const worker = new Worker(new URL('./main.ts', import.meta.url), { workerData: join(folder, 'cache.sqlite') })
    await new Promise((resolve) => worker.once('message', resolve))
    const sent = Array.from({ length: 200 }, (_, index) => `${round}-${index}`)
    worker.on('message', ({ id, value }: { id: number; value: CacheAnswer }) => {
      if (value.ok) confirmed.push(sent[id]!)
    })
    sent.forEach((id, index) => {
      const request: CacheRequest = {
        kind: 'write',
        collection: 'c',
        version: 1,
        put: [{ id }],
        remove: [],
        replace: false,
      }
      worker.postMessage({ id: index, request })
    })
    await new Promise((resolve) => setTimeout(resolve, 3 + round))
    await worker.terminate()
  }
  driver = open()
  const rows = await driver.query<{ id: string }>('SELECT id FROM rows')
  const stored = new Set(rows.map((row) => row.id))
  expect(confirmed.filter((id) => !stored.has(id))).toEqual([])
  expect(await driver.query('PRAGMA integrity_check')).toMatchObject([{ integrity_check: 'ok' }])
})
