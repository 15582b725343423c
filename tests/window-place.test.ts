import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import type { Application } from './support/application.ts'
import { buildHouse, eventually } from './support/house.ts'

const place = { left: 100, top: 80, width: 1000, height: 700 }

async function findWindow({ page }: Application) {
  const session = await page.context().newCDPSession(page)
  const find = () => session.send('Browser.getWindowForTarget')
  const { windowId } = await find()
  return {
    set: (bounds: object) => session.send('Browser.setWindowBounds', { windowId, bounds }),
    looks: (bounds: object) => eventually(async () => expect((await find()).bounds).toMatchObject(bounds)),
  }
}

test('a maximised window is maximised again, also from the panel, and keeps the place that it had before', async () => {
  const house = await buildHouse()
  const desktop = await house.openDesktop()
  const isSaved = (state: object) =>
    eventually(async () => {
      const text = await readFile(join(house.dataFolder, 'Quillmar Dev', 'window.json'), 'utf8')
      expect(JSON.parse(text)).toMatchObject(state)
    })
  const saved = { x: place.left, y: place.top, width: place.width, height: place.height, maximized: true }

  const first = await house.start({ desktop })
  const window = await findWindow(first)
  await window.set(place)
  await isSaved({ ...saved, maximized: false })
  await window.set({ windowState: 'maximized' })
  await isSaved(saved)
  await first.quit()

  const second = await house.start({ desktop })
  const again = await findWindow(second)
  await again.looks({ windowState: 'maximized' })
  await again.set({ windowState: 'minimized' })
  await again.looks({ windowState: 'minimized' })
  // A further start brings the window forward and ends.
  await expect(house.start({ desktop })).rejects.toThrow('ended with 0')
  await again.looks({ windowState: 'maximized' })
  await second.quit()
  await isSaved(saved)

  const third = await house.start({ desktop })
  const last = await findWindow(third)
  await last.looks({ windowState: 'maximized' })
  await last.set({ windowState: 'normal' })
  await last.looks({ ...place, windowState: 'normal' })
}, 120_000)

test('a start right after the window was closed opens it anew', async () => {
  const house = await buildHouse()
  const { page } = await house.start()
  await page.close()
  await house.start()
})
