import { mkdir, mkdtemp, open as openFile, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { Worker } from 'node:worker_threads'
import { afterEach, beforeEach, describe, expect, test } from 'vitest'
import { type CacheAnswer, type CacheRequest, readCacheRows } from '#shared/cache-protocol.ts'
import { type CacheFile, openCacheFile } from './cache-file.ts'
import type { CacheDriver } from './driver.ts'
import { createCacheHandler } from './handler.ts'

let folder: string
let file: CacheFile
let driver: CacheDriver
const open = () => {
  file = openCacheFile(join(folder, 'cache.sqlite'))
  return file.driver
}

beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'cache-worker-'))
  driver = open()
})

afterEach(async () => {
  await file.close().catch(() => undefined)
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
  const handle = createCacheHandler(file)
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

async function damage(path: string, from: number): Promise<void> {
  await using opened = await openFile(path, 'r+')
  await opened.write(Buffer.alloc(200_000, 0xab), 0, 200_000, from)
}

/** The texts of the stored drafts, and whether one was lost. */
async function written(): Promise<readonly [texts: readonly unknown[], isLost: boolean]> {
  const handle = createCacheHandler(file)
  const load = async (collection: string) => {
    const answer = await handle({ kind: 'load', collection, version: 1, mode: 'sync-absent', mend: true })
    return answer.ok ? (readCacheRows(answer.rows) as { id: string; text?: string }[]) : []
  }
  return [(await load('drafts')).map(({ text }) => text), (await load('lost-text')).length > 0]
}

describe('what the person has written outlives', () => {
  const path = () => join(folder, 'cache.sqlite')
  const copy = () => `${path()}.written`
  const write = async (collection: string, ...rows: { id: string; text: string }[]) => {
    const change: CacheRequest = { kind: 'write', collection, version: 1, put: rows, remove: [], replace: false }
    expect(await createCacheHandler(file)(change)).toMatchObject({ ok: true })
  }
  beforeEach(async () => {
    await write('agents', ...Array.from({ length: 100 }, (_, id) => ({ id: `${id}`, text: 'x'.repeat(3000) })))
    await write('drafts', { id: 'a', text: 'First' }, { id: 'b', text: 'Second' })
  })
  const spoil = (text: string) =>
    driver.run("UPDATE rows SET value = ? WHERE collection = 'drafts' AND id = 'a'", [text])

  test.each<{ name: string; spoil: () => Promise<unknown>; isLost?: boolean; left?: string[] }>([
    { name: 'a bad page', spoil: () => damage(path(), 8192) },
    { name: 'a file that is no database', spoil: () => writeFile(path(), 'no database '.repeat(1000)) },
    { name: 'a file that was cut to nothing', spoil: () => writeFile(path(), '') },
    { name: 'a damaged copy', spoil: () => writeFile(copy(), 'no database '.repeat(1000)) },
    { name: 'a lost copy', spoil: () => rm(copy()) },
    {
      name: 'a bad page without a copy',
      spoil: async () => {
        await rm(copy())
        await damage(path(), 100_000)
      },
    },
    {
      name: 'both files, except that it is said',
      spoil: () => Promise.all([path(), copy()].map((each) => writeFile(each, 'no database '.repeat(1000)))),
      isLost: true,
      left: [],
    },
  ])('$name', async ({ spoil: damageFiles, isLost = false, left = ['First', 'Second'] }) => {
    await file.close()
    await damageFiles()
    driver = open()
    // Whatever is found first, the rest of a start or a change.
    await write('agents', { id: '1', text: 'new' })
    expect(await written()).toEqual([left, isLost])
    await write('drafts', { id: 'c', text: 'Third' })
    await file.close()
    await writeFile(path(), 'no database '.repeat(1000))
    driver = open()
    expect(await written()).toEqual([[...left, 'Third'], false])
  })

  test('a bad page that is found while the file is open', async () => {
    await driver.exec('PRAGMA wal_checkpoint(TRUNCATE)')
    await damage(path(), 8192)
    await driver.exec('PRAGMA shrink_memory')
    await write('drafts', { id: 'b', text: 'Changed' })
    await createCacheHandler(file)({ kind: 'load', collection: 'agents', version: 1, mode: 'sync-present' })
    expect(await written()).toEqual([['First', 'Changed'], false])
  })

  test('a text that is no JSON', async () => {
    await spoil('{"id":')
    expect(await written()).toEqual([['First', 'Second'], false])
    await spoil('{"id":')
    await file.close()
    await rm(copy())
    driver = open()
    expect(await written()).toEqual([['Second'], true])
  })
})

test('a large collection comes in several answers', async () => {
  const handle = createCacheHandler(file)
  const put = Array.from({ length: 20 }, (_, id) => ({ id: `${id + 10}`, text: 'x'.repeat(300_000) }))
  await handle({ kind: 'write', collection: 'c', version: 1, put, remove: [], replace: false })
  const ids: string[] = []
  let after: string | undefined
  let answers = 0
  do {
    const answer = await handle({
      kind: 'load',
      collection: 'c',
      version: 1,
      mode: 'sync-absent',
      ...(after && { after }),
    })
    if (!answer.ok) throw new Error(answer.error.message)
    expect(answer.rows.length).toBeLessThan(2_500_000)
    ids.push(...readCacheRows(answer.rows).map((row) => row.id))
    after = answer.next
    answers++
  } while (after !== undefined)
  expect(ids).toEqual(put.map(({ id }) => id))
  expect(answers).toBe(4)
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
  await createCacheHandler(file)(put(Array.from({ length: 100 }, (_, index) => String(index))))
  await file.close()

  await damage(path, 8192)
  driver = open()
  // Whatever keeps the new file away, such as a full disk, may pass.
  await mkdir(`${path}.damaged`)
  expect(await createCacheHandler(file)(load)).toMatchObject({ ok: false })
  await rm(`${path}.damaged`, { recursive: true })
  expect(await createCacheHandler(file)(load)).toMatchObject({ ok: true })
  expect(await createCacheHandler(file)(put(['new']))).toMatchObject({ ok: true })
  await file.close()

  await writeFile(path, 'no database '.repeat(1000))
  driver = open()
  expect(await createCacheHandler(file)(put(['newer']))).toMatchObject({ ok: true })
  expect(await driver.query('SELECT id FROM rows')).toEqual([{ id: 'newer' }])
})

test('a worker killed under load leaves a sound file with every row that it confirmed', async () => {
  await file.close()
  const confirmed: string[] = []
  for (let round = 0; round < 5; round++) {
    const worker = new Worker(new URL('./main.ts', import.meta.url), { workerData: join(folder, 'cache.sqlite') })
    const opened = new Promise((resolve) => worker.once('message', resolve))
    worker.postMessage({ id: -1, request: { kind: 'load', collection: 'c', version: 1, mode: 'sync-absent' } })
    await opened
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
