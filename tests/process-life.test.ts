import { execFile } from 'node:child_process'
import { promisify } from 'node:util'
import { expect, test } from 'vitest'
import type { DesktopBridge } from '#bridge/operations.ts'
import { buildHouse, call, eventually } from './support/house.ts'
import { processesOf } from './support/processes-of.ts'

const run = promisify(execFile)

test('killed hard at any moment it leaves nothing behind, and the next start is clean', async () => {
  const house = await buildHouse()
  for (const delay of [0, 300]) {
    const application = await house.start()
    await new Promise((resolve) => setTimeout(resolve, delay))
    await application.kill()
    await eventually(async () => expect(await processesOf(house.dataFolder)).toEqual([]))
  }
  const application = await house.start()
  expect(await call(application, 'status')).toMatchObject({ state: 'signed_out' })
  expect(await application.quit()).toBe(0)
  expect(await processesOf(house.dataFolder)).toEqual([])
})

test('a link waits for the sign-in, and a second start hands its own to the first', async () => {
  const house = await buildHouse()
  const link = (agent: string) => `quillmar-dev://agents/org_tern/${agent}?conversation=main`
  const application = await house.start({ switches: [link('agent_ledger')] })
  const events = application.page.evaluate(
    () =>
      new Promise<unknown[]>((resolve) => {
        const seen: unknown[] = []
        const { quillmar } = globalThis as unknown as { quillmar: DesktopBridge }
        quillmar.onSession(({ state, navigationGeneration }) => seen.push([state, navigationGeneration]))
        quillmar.onNavigation(({ sessionGeneration, target }) => {
          resolve([...seen, [target?.agentId, sessionGeneration]])
        })
      }),
  )
  await call(application, 'signIn')
  expect(await events).toEqual([
    ['signing_in', 0],
    ['signed_in', 1],
    ['agent_ledger', 1],
  ])

  const handedOver = application.page.evaluate(
    () =>
      new Promise<string | undefined>((resolve) => {
        const { quillmar } = globalThis as unknown as { quillmar: DesktopBridge }
        quillmar.onNavigation(({ target }) => resolve(target?.agentId))
      }),
  )
  await run(
    'npm',
    ['run', '--silent', 'app', '--', `--device-app-data=${house.dataFolder}`, '--headless', link('agent_juniper')],
    { env: { ...process.env, QUILLMAR_DESKTOP_ORIGIN: house.origin }, timeout: 20_000 },
  )
  expect(await handedOver).toBe('agent_juniper')
})
