import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { workflowsOf } from '../service/workflows/state.ts'
import { buildHouse, call, eventually } from './support/house.ts'

async function openAgent(name: string, work = 0.2) {
  const house = await buildHouse({ pace: { deltaMs: 5, work } })
  const application = await house.start()
  const { page } = application
  await call(application, 'signIn')
  await page.getByRole('list', { name: 'Agents' }).getByRole('button').filter({ hasText: name }).click()
  const agent = house.service.state.organizations[0]!.agents.find((one) => one.name === name)!
  return {
    house,
    application,
    page,
    agent,
    conversation: page.getByLabel(`Conversation with ${name}`),
    ...workflowsOf(agent),
  }
}

async function openAutomation(page: Page, conversation: ReturnType<Page['getByLabel']>, name: string) {
  await conversation.locator('[aria-expanded][aria-controls=desktop-agent-side-panel]').click()
  const panel = page.locator('#desktop-agent-side-panel')
  await panel.getByRole('button', { name: 'Automations', exact: true }).click()
  await panel.getByRole('button', { name: 'Saved automations' }).click()
  await panel.getByRole('button', { name }).click()
  return panel
}

test('a proposed workflow is saved, turned on and stands among the automations', async () => {
  const { house, page, conversation } = await openAgent('Papertrail')
  house.service.faults.set({
    requests: [{ on: 'POST /save', do: 'answer', status: 409, error: 'The proposal changed.', times: 1 }],
  })
  const card = conversation.getByRole('region', { name: 'Proposed workflow Lease reminders' })
  await card.getByRole('button', { name: 'Save workflow' }).click()
  await card.getByRole('alert').filter({ hasText: 'The proposal changed.' }).waitFor()
  await card.getByRole('button', { name: 'Save workflow' }).click()
  await card.getByRole('button', { name: 'Turn on' }).click()
  await card.getByRole('button', { name: 'Saved' }).waitFor()

  const panel = await openAutomation(page, conversation, 'Lease reminders')
  await panel.getByRole('region', { name: 'Schedule', exact: true }).waitFor()
})

test('a run asks, is answered, breaks and goes on', async () => {
  // Slow enough that what is said between two steps can be seen on a busy machine.
  const { conversation, runs } = await openAgent('Ledger', 2)
  const header = conversation.getByRole('button', { name: /^Refund cancelled sailings/ })
  await conversation.getByText('Details to review').first().waitFor()
  await conversation.getByRole('button', { name: 'Approve' }).click()
  await conversation.getByText('Approved. The run is going on.').waitFor()

  await conversation.getByPlaceholder('Reply to Refund cancelled sailings…').fill('Operations')
  await conversation
    .getByRole('region', { name: 'Refund cancelled sailings needs you' })
    .getByLabel('Send answer')
    .click()
  await header.filter({ hasText: 'Step failed' }).click()
  await conversation.getByRole('button', { name: 'Retry step' }).click()
  await header.filter({ hasText: 'Succeeded' }).waitFor()
  // The card stayed open while the run went on.
  await conversation.getByText('Tell guests').waitFor()
  expect(runs.find(({ hasCard }) => hasCard)).toMatchObject({ status: 'succeeded', resumeCount: 3 })
})

test('a start whose answer is lost starts one run, also when it is asked for again', async () => {
  const { house, page, conversation, runs } = await openAgent('Ledger')
  const before = runs.length
  const panel = await openAutomation(page, conversation, 'Refund cancelled sailings')
  await panel.getByRole('button', { name: 'Run now' }).click()
  house.service.faults.set({ requests: [{ on: 'POST /runs', do: 'cut-after', times: 1 }] })
  await panel.getByRole('button', { name: 'Start run' }).click()
  await panel.getByRole('alert').waitFor()
  await panel.getByLabel('Inputs (JSON)').fill('{ "dry_run": false, "sailing": "TN 118" }')
  await panel.getByRole('button', { name: 'Start run' }).click()
  await panel.getByRole('button', { name: 'Run now' }).waitFor()
  await eventually(() => expect(runs).toHaveLength(before + 1))
  await panel.getByRole('button', { name: /^Refund cancelled sailings.*Started manually/ }).waitFor()
})

test('a routine is shown as it is, whether its person left meanwhile or no answer came', async () => {
  const { house, page, agent, conversation } = await openAgent('Ledger')
  await conversation.locator('[aria-expanded][aria-controls=desktop-agent-side-panel]').click()
  const panel = page.locator('#desktop-agent-side-panel')
  const routine = panel.getByRole('switch', { name: 'Morning release report' })
  const isOn = (expected: boolean) =>
    expect.poll(async () => [agent.routines[0]!.enabled, await routine.isChecked()]).toEqual([expected, expected])
  await panel.getByRole('button', { name: 'Automations', exact: true }).click()
  house.service.faults.set({ requests: [{ on: 'POST /routines', do: 'hold' }] })
  await routine.click()
  await eventually(() => expect(house.service.log.find('POST /routines')).toHaveLength(1))
  await panel.getByRole('button', { name: 'Threads', exact: true }).click()
  await panel.getByRole('button', { name: 'Automations', exact: true }).click()
  await routine.waitFor()
  house.service.faults.clear()
  await isOn(false)

  house.service.faults.set({ requests: [{ on: 'POST /routines', do: 'cut-after', times: 1 }] })
  await routine.click()
  await panel.getByRole('alert').waitFor()
  await isOn(true)
})

test('a workflow whose saving was not answered does not turn itself on', async () => {
  const { house, conversation, proposals } = await openAgent('Papertrail')
  const card = conversation.getByRole('region', { name: 'Proposed workflow Lease reminders' })
  house.service.faults.set({ requests: [{ on: 'POST /save', do: 'cut-after', times: 1 }] })
  await card.getByRole('button', { name: 'Save workflow' }).click()
  await card.getByRole('button', { name: 'Turn on' }).waitFor()
  expect(await card.getByRole('alert').count()).toBe(0)
  expect(proposals.map(({ saved, starts }) => [saved !== null, starts?.on])).toContainEqual([true, false])
})

test('a decision that never arrived claims nothing of what a colleague decided', async () => {
  const { house, application, conversation, agent, runs } = await openAgent('Ledger')
  const decline = conversation.getByRole('button', { name: 'Decline' })
  await decline.waitFor()
  // The window learns of it only when it asks.
  house.service.faults.set({ streams: 'silent' })
  const { id, checkpoint, resumeCount } = runs.find(({ status }) => status === 'needs_approval')!
  await call(application, 'request', {
    method: 'POST',
    path: `/api/v1/organizations/org_tern/agents/${agent.id}/orlet/workflow_runs/${id}/approve`,
    body: JSON.stringify({ approved: true, checkpoint, resume_count: resumeCount }),
  })
  house.service.faults.set({ requests: [{ on: 'POST /approve', do: 'cut-before', times: 1 }] })
  await decline.click()
  await conversation.getByText(/^This was decided meanwhile/).waitFor()
  expect(await conversation.getByText('Declined').count()).toBe(0)
})

test('an answer that was sent is not given back as unsent to whoever looked elsewhere meanwhile', async () => {
  const { house, page, conversation } = await openAgent('Ledger')
  const row = (name: string) => page.getByRole('list', { name: 'Agents' }).getByRole('button').filter({ hasText: name })
  const question = conversation.getByRole('region', { name: 'Ledger needs you' })
  const answer = question.getByRole('textbox')
  await answer.fill('That of May')
  house.service.faults.set({ requests: [{ on: 'POST /answer', do: 'hold' }] })
  await question.getByLabel('Send answer').click()
  await row('Juniper').click()
  await page.getByLabel('Conversation with Juniper').waitFor()
  await row('Ledger').click()
  await answer.waitFor()
  house.service.faults.clear()
  await question.waitFor({ state: 'detached' })
  await eventually(async () => expect(await conversation.getByText('That of May').count()).toBe(0))
})
