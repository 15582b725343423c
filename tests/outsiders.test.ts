import { execFileSync } from 'node:child_process'
import { mkdtemp, readdir, readFile, rm } from 'node:fs/promises'
import { createServer } from 'node:https'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { startApplication } from './support/application.ts'
import { watchPages } from './support/computer-pages.ts'
import { buildHouse, call, eventually } from './support/house.ts'

test('a page on the agent’s computer that asks something gets no letter of what is written to the agent', async () => {
  const house = await buildHouse()
  const application = await house.start()
  const { page } = application
  await call(application, 'signIn')
  await page.getByRole('list', { name: 'Agents' }).getByRole('button').filter({ hasText: 'Juniper' }).click()
  await page.getByRole('button', { name: 'Open browser' }).click()
  await page.getByRole('tab').filter({ hasText: 'Remote' }).first().click()
  await page.getByRole('img', { name: 'Remote page' }).waitFor()
  const agent = house.service.state.organizations[0]!.agents.find(({ name }) => name === 'Juniper')!
  const { read, leave } = await (await watchPages(house.service.computers.hostOf(agent.id)!)).open('')
  await page.getByRole('tab').filter({ hasText: 'Test' }).last().click()
  const composer = page.getByRole('group', { name: 'Message composer' }).getByRole('textbox')
  await composer.fill('Please ')
  await composer.press('End')

  await read('setTimeout(() => prompt("Your password?"), 1000)')
  await leave()
  const answer = page.getByRole('textbox', { name: 'Page response' })
  await answer.waitFor()
  await page.keyboard.type('wait')
  expect([await composer.innerText(), await answer.inputValue()]).toEqual(['Please wait', ''])
})

test('a draft is in no file of the browser after the sign-out', async () => {
  const house = await buildHouse()
  const first = await house.start()
  await call(first, 'signIn')
  const composer = first.page.getByRole('group', { name: 'Message composer' }).getByRole('textbox')
  await composer.fill('Between us')
  await first.page.getByTitle('Unsent draft').first().waitFor()
  await first.quit()
  const second = await house.start()
  await eventually(async () =>
    expect(await second.page.locator('[contenteditable=true]').first().innerText()).toBe('Between us'),
  )
  await call(second, 'signOut')
  await second.quit()
  const folder = join(house.dataFolder, 'Quillmar Dev', 'page', 'Default', 'Sessions')
  const files = await Promise.all((await readdir(folder)).map((name) => readFile(join(folder, name))))
  expect(files).not.toEqual([])
  expect(files.filter((file) => file.includes(Buffer.from('Between us', 'utf16le')))).toEqual([])
})

test('a service that cannot prove who it is hears nothing, whatever the shell allows', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'quillmar-certificate-'))
  const file = join(folder, 'pem')
  const kind = '-x509 -newkey rsa:2048 -nodes -days 2 -subj /CN=127.0.0.1'.split(' ')
  execFileSync('openssl', ['req', ...kind, '-keyout', file, '-out', `${file}.crt`], { stdio: 'ignore' })
  const [key, cert] = await Promise.all([readFile(file), readFile(`${file}.crt`)])
  await rm(folder, { recursive: true })
  const asked: string[] = []
  const server = createServer({ key, cert }, (request, response) => {
    asked.push(request.url ?? '')
    response.end('{}')
  })
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  onTestFinished(() => {
    server.close()
  })
  const application = await startApplication({
    origin: `https://127.0.0.1:${(server.address() as AddressInfo).port}`,
    env: { NODE_TLS_REJECT_UNAUTHORIZED: '0' },
  })
  await call(application, 'signIn')
  await application.quit()
  expect(asked).toEqual([])
})
