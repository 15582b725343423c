import { createPrivateKey } from 'node:crypto'
import { once } from 'node:events'
import { readFileSync } from 'node:fs'
import { readdir, readFile, writeFile } from 'node:fs/promises'
import { createServer, request as sendRequest } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { pauseDeviceService } from '#machine/device/control-client.ts'
import { pause } from '#shared/clock.ts'
import { lendComputer, type LentComputer } from './testing/lent-computer.ts'

async function reached({ ask }: LentComputer, connection: string) {
  for (;;) {
    const result = await ask('status')
    if (result.ok && result.status.connection === connection) return result.status.control
    await pause(50)
  }
}

test('the cloud is reached through a proxy, and directly where that has gone', async () => {
  const computer = await lendComputer()
  const { start, ask, target } = computer
  const asked = vi.fn()
  const proxy = createServer((request, response) => {
    asked()
    const { method, headers } = request
    const onward = sendRequest(request.url!, { method, headers }, (answer) => answer.pipe(response))
    request.pipe(onward.on('error', () => response.destroy()))
  })
  await once(proxy.listen(0, '127.0.0.1'), 'listening')
  const address = `http://127.0.0.1:${(proxy.address() as AddressInfo).port}`
  await start(async () => ({ address, exceptions: '' }))
  await ask({ kind: 'connect', intent: target })
  await reached(computer, 'connected')
  expect(asked).toHaveBeenCalled()
  proxy.close()
  proxy.closeAllConnections()
  await reached(computer, 'disconnected')
  await reached(computer, 'connected')
})

test('a computer whose key an earlier version left in clear text stays connected, and the key is encrypted', async () => {
  const computer = await lendComputer()
  const { profile, token, start, ask, target } = computer
  await start()
  await ask({ kind: 'connect', intent: target })
  await pauseDeviceService(profile, token)
  const files = await readdir(profile.dataDirectory, { recursive: true })
  const file = join(
    profile.dataDirectory,
    files.find((name) => name.endsWith('identity.pem'))!,
  )
  const key = createPrivateKey({ key: await readFile(file), passphrase: token })
  await writeFile(file, key.export({ type: 'pkcs8', format: 'pem' }))
  for (let starts = 0; starts < 2; starts++) {
    await start()
    await reached(computer, 'connected')
    expect(() => createPrivateKey(readFileSync(file))).toThrow()
    await pauseDeviceService(profile, token)
  }
})

test('a connection is told as it is', async () => {
  const computer = await lendComputer()
  const { cloud, start, ask, binding, target } = computer
  const reaches = (connection: string) => reached(computer, connection)
  cloud.faults.set({ unreachable: true })
  await start()
  await ask({ kind: 'connect', intent: target })
  expect(await reaches('disconnected')).toMatchObject({ state: 'reconnecting', retryable: true })
  cloud.faults.clear()
  expect(await reaches('connected')).toMatchObject({ state: 'claiming' })

  const devices = cloud.state.organizations.flatMap((organization) => organization.devices)
  devices.find(({ id }) => id === binding.deviceId)!.revoked_at = new Date().toISOString()
  await ask({ kind: 'connect', intent: target })
  expect(await reaches('stopped')).toMatchObject({ state: 'stopped', retryable: false })
})
