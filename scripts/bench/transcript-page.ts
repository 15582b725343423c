import { setTimeout as pause } from 'node:timers/promises'
import type { Page } from 'playwright-core'
import type { StandInService } from '../../service/create-service.ts'

/** Messages of a page of the history, which is also what a conversation opens with. */
export const pageSize = 500

export const transcript = (page: Page) => page.getByRole('region', { name: 'Conversation', exact: true })
export const rows = (page: Page) => transcript(page).locator('[data-message-id]')

/** The row at the top of what is read, or where the row with this id stands now. */
const placeOfRow = (page: Page, id: string | null) =>
  transcript(page).evaluate((region, wanted) => {
    const { top } = region.getBoundingClientRect()
    const row = [...region.querySelectorAll('[data-message-id]')].find((each) =>
      wanted ? each.getAttribute('data-message-id') === wanted : each.getBoundingClientRect().top > top + 50,
    )!
    return { id: row.getAttribute('data-message-id'), top: row.getBoundingClientRect().top }
  }, id)

/** Goes up until the page before the loaded ones arrives; gives how far the row being read has moved by that. */
export async function loadOlder(page: Page, service: StandInService): Promise<number> {
  const loaded = await rows(page).count()
  service.faults.set({ requests: [{ on: 'GET agent_juniper/orlet', do: 'slow', ms: 800, times: 1 }] })
  for (;;) {
    await transcript(page).evaluate((region) => (region.scrollTop = 700))
    await transcript(page).hover()
    await page.mouse.wheel(0, -100)
    await pause(300)
    const before = await placeOfRow(page, null)
    for (let waited = 0; waited < 5000 && (await rows(page).count()) === loaded; waited += 50) await pause(50)
    // On a busy machine the wheel may be overheard.
    if ((await rows(page).count()) === loaded) continue
    await pause(500)
    return Math.abs((await placeOfRow(page, before.id)).top - before.top)
  }
}
