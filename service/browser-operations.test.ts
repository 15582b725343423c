import { expect, onTestFinished, test } from 'vitest'
import { pause } from '#shared/clock.ts'
import { createBrowserOperationsChannel } from '#core/browser/operations/channel.ts'
import type { BrowserToolResult } from '#core/browser/operations/tool-result.ts'
import { createHttpClient } from '#core/service/http-client.ts'
import { createServiceClient } from '#core/service/service-client.ts'
import { createSocketOpener } from '#core/service/service-socket.ts'
import { createStandInService } from './create-service.ts'
import { signIn } from './testing/sign-in.ts'
import { createDevice } from './workspace.ts'

const organizationId = 'org_tern'
const deviceId = 'device_registration_test'

test('what agents ask of a computer is done once, whatever happens to the line meanwhile', async () => {
  const cloud = createStandInService()
  const { origin, close } = await cloud.listen()
  onTestFinished(close)
  const organization = cloud.state.organizations.find(({ id }) => id === organizationId)!
  const about = { platform: 'linux', architecture: 'x64', channel: 'dev', native_device_id: 'native' }
  organization.devices.push(createDevice({ id: deviceId, name: 'Test', ...about }))

  let token = await signIn(cloud, origin)
  let isAllowed = true
  const done: string[] = []
  let work = async (): Promise<BrowserToolResult> => ({ ok: true, result: {} })
  const channel = createBrowserOperationsChannel({
    origin,
    client: createServiceClient(origin, createHttpClient().fetch),
    openSocket: createSocketOpener(async () => null),
    target: () => ({ token, organizationId, deviceId }),
    allowed: async () => isAllowed,
    execute(operation) {
      done.push(operation.command)
      return work()
    },
    retryMs: () => 50,
  })
  onTestFinished(channel.close)
  const { order, listening, cutLines } = cloud.browserOperations
  const ask = (command: string) => order({ deviceId, agentId: 'agent_moss', command })

  // Asked for before anybody listened.
  const early = ask('early')
  channel.refresh()
  expect(await early).toEqual({ ok: true, result: {} })

  work = async () => {
    cutLines()
    await pause(200)
    return { ok: true, result: {} }
  }
  cloud.faults.set({ requests: [{ on: 'POST /finish', do: 'answer', times: 1 }] })
  await Promise.all(['one', 'two', 'three', 'four', 'five'].map(ask))

  token = await signIn(cloud, origin)
  work = async () => {
    channel.refresh()
    return { ok: true, result: {} }
  }
  await ask('last')
  expect(done).toEqual(['early', 'one', 'two', 'three', 'four', 'five', 'last'])
  expect(cloud.log.find('/claim')).toHaveLength(7)
  expect(cloud.log.find('/finish')).toHaveLength(8)

  isAllowed = false
  await expect.poll(listening).toBe(1)
  expect(await ask('refused')).toMatchObject({ code: 'agent_access_off' })
  channel.close()
  await expect.poll(listening).toBe(0)
  expect(done).not.toContain('refused')
})
