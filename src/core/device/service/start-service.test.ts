import { chown, mkdir, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { isServiceAbsent, sendControlRequest, stopDeviceService } from '#machine/device/control-client.ts'
import { createDeviceProfile } from '#machine/device/profile.ts'
import { isRunning } from '#machine/lock-holder.ts'
import { makeTemporaryFolder } from '../../testing/temporary-folder.ts'
import { ensureCurrentDeviceService } from './current-service.ts'
import { ensureDeviceService } from './start-service.ts'

const source = (path: string) => JSON.stringify(new URL(`../../../${path}`, import.meta.url))

/** Speaks as a service of another version does, or as none would. */
const program = (version: number | undefined, readiness: string, pid: string) => `
  import { text } from 'node:stream/consumers'
  import { mkdirSync, rmSync } from 'node:fs'
  const { createControlServer } = await import(${source('runtime/device-service/control/server.ts')})
  const { createDeviceProfile } = await import(${source('machine/device/profile.ts')})
  const given = JSON.parse(await text(process.stdin))
  const profile = createDeviceProfile(given)
  const controllers = { foreground: false, background: false }
  const status = {
    protocol: 1, scope: profile.scope, pid: ${pid}, controllers, localControlVersion: ${version}, connection: 'none',
  }
  const server = createControlServer(profile, given.token, async (method) => ({
    result: { ok: true, status },
    ...(method !== 'status' && { after: () => process.exit() }),
  }))
  mkdirSync(profile.runtimeDirectory, { recursive: true, mode: 0o700 })
  rmSync(profile.endpoint, { force: true })
  server.listen(profile.endpoint, () => process.stdout.write(${readiness}))
`

async function createPlace() {
  const folder = await makeTemporaryFolder()
  const place = { appData: folder, channel: 'dev', apiOrigin: 'https://quillmar.example' } as const
  const profile = createDeviceProfile(place)
  const token = 'a'.repeat(64)
  onTestFinished(async () => {
    await stopDeviceService(profile, token)
    await rm(profile.runtimeDirectory, { recursive: true, force: true })
  })
  const startOf = async (version?: number, readiness = `'{"event":"ready"}\\n'`, pid = 'process.pid') => {
    const entrypoint = join(folder, `service-${version}.mjs`)
    await writeFile(entrypoint, program(version, readiness, pid))
    return { ...place, token, executable: process.execPath, entrypoint, signal: new AbortController().signal }
  }
  return { profile, token, startOf }
}

const always = () => undefined

test('an older service is replaced, and a newer one left alone', async () => {
  const { startOf } = await createPlace()
  const older = await ensureDeviceService(await startOf(10))
  const current = await ensureCurrentDeviceService(await startOf(11), always)
  expect(current.pid).not.toBe(older.pid)
  expect(isRunning(older.pid)).toBe(false)
  expect(await ensureCurrentDeviceService(await startOf(11), always)).toEqual(current)
  await expect(ensureCurrentDeviceService(await startOf(10), always)).resolves.toEqual(current)
})

test('a service of a newer build keeps running', async () => {
  const { startOf } = await createPlace()
  const { pid } = await ensureDeviceService(await startOf(12))
  await expect(ensureCurrentDeviceService(await startOf(11), always)).rejects.toThrow('Update Quillmar')
  expect(isRunning(pid)).toBe(true)
})

test.each([
  ['Invalid device readiness', `'hello\\n'`, 'process.pid'],
  ['Invalid device readiness', `'x'.repeat(16385)`, 'process.pid'],
  ['Device startup identity mismatch', `'{"event":"ready"}\\n'`, '1'],
])('a program that is no service is ended: %s', async (failure, readiness, pid) => {
  const { profile, token, startOf } = await createPlace()
  await expect(ensureDeviceService(await startOf(11, readiness, pid))).rejects.toThrow(failure)
  await expect(sendControlRequest(profile, token, 'status')).rejects.toSatisfy(isServiceAbsent)
})

test.runIf(process.getuid?.() === 0)('what another user put in its place keeps nobody from signing out', async () => {
  const { profile, token, startOf } = await createPlace()
  await mkdir(profile.runtimeDirectory)
  await chown(profile.runtimeDirectory, 65534, 65534)
  await expect(ensureDeviceService(await startOf(11))).rejects.toThrow(profile.runtimeDirectory)
  await stopDeviceService(profile, token)
})
