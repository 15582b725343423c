import { expect, test } from 'vitest'
import { buildHouse, call, eventually } from './support/house.ts'

test('data cards are loaded when they are needed, and a broken one leaves its message', async () => {
  const house = await buildHouse()
  const { messages } = house.service.state.organizations[0]!.agents.find(
    ({ name }) => name === 'Lighthouse',
  )!.conversations.get('main')!
  // The stand-in checks its own examples, so this one comes in by the back door.
  messages.push({
    ...messages.at(-1)!,
    id: 'msg_broken_card',
    text: 'Here are the payouts.',
    parts: [{ id: 'part_broken', type: 'card', kind: 'chart', schema_version: 1, summary: 'Payouts', spec: {} }],
  })
  const application = await house.start()
  const { page } = application
  const chartScripts: string[] = []
  page.on('request', (request) => {
    if (/\/chart-card-[^/]*\.js$/.test(request.url())) chartScripts.push(request.url())
  })
  await call(application, 'signIn')
  const agent = page.getByRole('list', { name: 'Agents' }).getByRole('button').filter({ hasText: 'Lighthouse' })
  await agent.waitFor()
  await page.waitForLoadState('networkidle')
  expect(chartScripts).toEqual([])

  await agent.click()
  await page.getByText('Here are the payouts.').waitFor()
  const chart = page.getByRole('region', { name: 'Cars on board' })
  await chart.getByRole('row', { name: /Kiel/ }).waitFor()
  expect(chartScripts).toHaveLength(1)

  await chart.getByRole('button', { name: 'Show as table' }).click()
  await chart.getByRole('table', { name: 'Cars on board, table' }).waitFor()
  await chart
    .getByRole('link', { name: /^Open in Supabase/ })
    .first()
    .click()
  const address = page.getByRole('textbox', { name: 'Browser address' })
  await eventually(async () => expect(await address.inputValue()).toContain('https://supabase.example/'))
})
