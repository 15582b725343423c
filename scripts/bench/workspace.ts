import type { Page } from 'playwright-core'
import { type Group, median } from './figures.ts'
import { onStage } from './stage.ts'

const messageCount = 80

/** What has to be on screen, by the names that a screen reader would give. */
interface Wanted {
  readonly text: string
  readonly agents: number
}

/** Runs in the page: settles with the time of the frame that shows everything wanted. */
function whenShown({ text, agents }: Wanted): Promise<number> {
  const isShown = () =>
    (document.querySelector('ul[aria-label="Agents"]')?.childElementCount ?? 0) >= agents &&
    document.querySelector('[role="region"][aria-label="Conversation"]')?.textContent.includes(text)
  return new Promise((resolve) => {
    const observer = new MutationObserver(() => check())
    const check = () => {
      if (!isShown()) return
      observer.disconnect()
      // The task comes right after the frame that was asked for here, before whatever else already waits.
      const resolveNow = () => resolve(performance.now())
      requestAnimationFrame(() => void scheduler.postTask(resolveNow, { priority: 'user-blocking' }))
    }
    observer.observe(document, { childList: true, subtree: true, characterData: true })
    check()
  })
}

const whenShownSource = whenShown.toString()

const rosterButton = (page: Page, name: string) =>
  page.getByRole('list', { name: 'Agents' }).getByRole('button', { name }).first()

async function openAgent(page: Page, name: string): Promise<void> {
  await rosterButton(page, name).click()
  await page.getByRole('textbox', { name: `Message ${name}` }).waitFor()
  await page.waitForTimeout(300)
}

async function timeClick(page: Page, name: string, text: string): Promise<number> {
  const wanted = JSON.stringify({ text, agents: 1 })
  const time = page.evaluate<number>(`new Promise((resolve) => {
    const measure = (event) => (${whenShownSource})(${wanted}).then((at) => resolve(at - event.timeStamp))
    addEventListener('click', measure, { capture: true, once: true })
  })`)
  await rosterButton(page, name).click()
  return time
}

export const measureWorkspace: Group = (report) =>
  onStage({ agents: 500, messages: messageCount }, async ({ service, application: { page } }) => {
    const [long, short] = service.state.organizations[0]!.agents
    const lastText = long!.conversations.get('main')!.messages.findLast(({ text }) => text.startsWith('Question'))!.text
    await openAgent(page, short!.name)
    await openAgent(page, long!.name)
    const clicks: number[] = []
    for (let round = 0; round < 8; round++) {
      clicks.push(await timeClick(page, long!.name, lastText))
      await openAgent(page, short!.name)
    }
    report({ name: 'Click on an agent to its cached conversation', measured: median(clicks), limit: 100, unit: 'ms' })
  })
