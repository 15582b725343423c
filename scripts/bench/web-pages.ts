import { readdir, readFile } from 'node:fs/promises'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { setTimeout as pause } from 'node:timers/promises'
import type { Page } from 'playwright-core'
import { type Group, median } from './figures.ts'
import { treeMemory, treeProcessorTime } from './processes.ts'
import { onStage } from './stage.ts'

const words = 'The berth at the north quay costs more in the season, and less before it. '.repeat(2000)
/** A click anywhere changes it, and `#moving` scrolls without a pause. */
const site = `<!doctype html><title>Text</title><body style="font:16px/24px system-ui"
  onmousedown="this.style.background = 'hsl(' + Math.random() * 360 + ' 80% 90%)'">${words}
  <script>if (location.hash) (function next() { scrollBy(0, 10); requestAnimationFrame(next) })()</script>`

async function partitionPid(core: number): Promise<number> {
  for (const name of await readdir('/proc')) {
    const line = Number(name) ? await readFile(`/proc/${name}/cmdline`, 'utf8').catch(() => '') : ''
    const status = line.includes('/web-pages/') ? await readFile(`/proc/${name}/stat`, 'utf8').catch(() => '') : ''
    if (Number(status.slice(status.lastIndexOf(')') + 2).split(' ')[1]) === core) return Number(name)
  }
  throw new Error('No browser for web pages runs')
}

/** Calls `listener` for each picture of the web page that reaches the window. */
function followPictures(page: Page, listener: () => void): () => void {
  const follow = (response: { url(): string }) => response.url().endsWith('/~view/') && listener()
  page.on('response', follow)
  return () => void page.off('response', follow)
}

async function picturesASecond(page: Page): Promise<number> {
  const seconds = 4
  let count = 0
  const stop = followPictures(page, () => count++)
  await pause(seconds * 1000)
  stop()
  return count / seconds
}

async function clickToPicture(page: Page): Promise<number> {
  const times: number[] = []
  for (let click = 0; click < 15; click++) {
    await pause(700)
    const start = performance.now()
    const drawn = new Promise<void>((resolve) => {
      const stop = followPictures(page, () => {
        stop()
        resolve()
      })
    })
    await page.mouse.down()
    await drawn
    times.push(performance.now() - start)
    await page.mouse.up()
  }
  return median(times)
}

export const measureWebPages: Group = async (report) => {
  const server = createServer((_, response) => void response.setHeader('Content-Type', 'text/html').end(site))
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}/`
  try {
    await onStage({}, async ({ application: { page, corePid } }) => {
      await page.setViewportSize({ width: 1600, height: 950 })
      await page.getByRole('button', { name: 'Open browser' }).click()
      const field = page.getByRole('textbox', { name: 'Browser address' })
      const open = async (next: string) => {
        await field.first().fill(next)
        await field.first().press('Enter')
        await pause(6000)
      }
      await open(address)
      const area = (await field.first().locator('xpath=ancestor::section').boundingBox())!
      await page.mouse.move(area.x + area.width / 2, area.y + area.height / 2)

      report({
        name: 'web page: from a click to its picture',
        measured: await clickToPicture(page),
        limit: 100,
        unit: 'ms',
      })
      const pid = await partitionPid(corePid)
      report({ name: 'web page: memory of its browser', measured: await treeMemory(pid), limit: 200, unit: 'MB' })

      await open(`${address}?#moving`)
      report({
        name: 'web page: between pictures while it scrolls',
        measured: 1000 / (await picturesASecond(page)),
        limit: 1000 / 24,
        unit: 'ms',
      })
      await page.getByRole('button', { name: 'New tab' }).click()
      await pause(5000)
      const before = await treeProcessorTime(pid)
      await pause(5000)
      const share = ((await treeProcessorTime(pid)) - before) / 50
      report({ name: 'web page: processor while it is hidden', measured: share, limit: 1, unit: '%' })
    })
  } finally {
    server.closeAllConnections()
    server.close()
  }
}
