import { execFile } from 'node:child_process'
import { promisify } from 'node:util'
import { expect, test, vi } from 'vitest'
import { buildHouse, call } from './support/house.ts'

const run = promisify(execFile)

/** Command lines of everything that works on the folder, but for the search itself. */
async function processesOf(folder: string): Promise<string[]> {
  const { stdout } = await run('ps', ['-eo', 'pid=,args='])
  return stdout.split('\n').filter((line) => line.includes(folder))
}

test('killed hard at any moment it leaves nothing behind, and the next start is clean', async () => {
  const house = await buildHouse()
  for (const delay of [0, 300]) {
    const application = await house.start()
    await new Promise((resolve) => setTimeout(resolve, delay))
    await application.kill()
    await vi.waitFor(async () => expect(await processesOf(house.dataFolder)).toEqual([]), { timeout: 5000 })
  }
  const application = await house.start()
  expect(await call(application, 'status')).toMatchObject({ state: 'signed_out' })
  expect(await application.quit()).toBe(0)
  expect(await processesOf(house.dataFolder)).toEqual([])
})

test('a second start hands its link to the first and ends', async () => {
  const house = await buildHouse()
  const application = await house.start()
  await call(application, 'signIn')
  const link = 'quillmar-dev://agents/org_tern/agent_juniper?conversation=main'
  await run('npm', ['run', '--silent', 'app', '--', `--device-app-data=${house.dataFolder}`, '--headless', link], {
    env: { ...process.env, QUILLMAR_DESKTOP_ORIGIN: house.origin },
    timeout: 20_000,
  })
  await vi.waitFor(async () =>
    expect(await call(application, 'navigation')).toMatchObject({ target: { agentId: 'agent_juniper' } }),
  )
})
