import type { Page } from 'playwright-core'
import { pause } from '#shared/clock.ts'
import { type ComputerPages, watchPages } from '../../tests/support/computer-pages.ts'
import { type Group, median } from './figures.ts'
import { onStage } from './stage.ts'

const canvas = `document.querySelector('canvas[aria-label="Remote page"]')`

/** Each press changes its colour. */
const switching = `<body style="margin:0;height:100vh;background:red" onmousedown="
  document.body.style.background = (window.isBlue = !window.isBlue) ? 'blue' : 'red'">`

const long = `<body><script>
  for (let line = 0; line < 3000; line++) document.write('<p style="background:hsl(' + line * 7 + ',70%,80%)">Line ' + line)
</script>`

/** Runs in the page: from the press to the first picture in which the page has another colour. */
const timePress = `new Promise((resolve) => {
  const pixel = new OffscreenCanvas(1, 1).getContext('2d', { willReadFrequently: true })
  const red = () => {
    pixel.drawImage(${canvas}, 100, 100, 1, 1, 0, 0, 1, 1)
    return pixel.getImageData(0, 0, 1, 1).data[0] > 128
  }
  addEventListener('pointerdown', ({ timeStamp }) => {
    const before = red()
    const timer = setInterval(() => {
      if (red() === before) return
      clearInterval(timer)
      resolve(performance.now() - timeStamp)
    }, 2)
  }, { capture: true, once: true })
})`

/** Runs in the page: counts the pictures that are drawn. */
const countPictures = `{
  const { drawImage } = CanvasRenderingContext2D.prototype
  globalThis.drawnPictures = 0
  CanvasRenderingContext2D.prototype.drawImage = function (...image) {
    globalThis.drawnPictures++
    return drawImage.apply(this, image)
  }
}`

async function showPage(page: Page, pages: ComputerPages, body: string): Promise<void> {
  const { leave } = await pages.open(body)
  await leave()
  await page.getByRole('tab').filter({ hasText: 'Test' }).last().click()
  await pause(2000)
}

export const measureComputer: Group = (report) =>
  onStage({}, async ({ service, application: { page } }) => {
    const agent = service.state.organizations[0]!.agents[0]!
    await page.getByRole('list', { name: 'Agents' }).getByRole('button', { name: agent.name }).first().click()
    await page.getByRole('button', { name: 'Open browser' }).click()
    await page.getByRole('tab').filter({ hasText: 'Remote' }).first().click()
    const surface = page.getByRole('img', { name: 'Remote page' })
    await surface.waitFor({ timeout: 60_000 })
    const pages = await watchPages(service.computers.hostOf(agent.id)!)

    await showPage(page, pages, switching)
    const presses: number[] = []
    for (let round = 0; round < 20; round++) {
      const time = page.evaluate<number>(timePress)
      await surface.click({ position: { x: 200, y: 200 } })
      presses.push(await time)
      await pause(300)
    }
    report({
      name: 'Click in the agent’s browser to the changed picture',
      measured: median(presses),
      limit: 100,
      unit: 'ms',
    })

    await showPage(page, pages, long)
    await page.evaluate(countPictures)
    const start = performance.now()
    while (performance.now() - start < 4000) {
      await page.mouse.wheel(0, 60)
      await pause(16)
    }
    const pictures = await page.evaluate<number>('drawnPictures')
    const frameMs = (performance.now() - start) / pictures
    report({ name: 'Time between pictures while its page scrolls', measured: frameMs, limit: 33, unit: 'ms' })
  })
