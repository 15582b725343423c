import type { Page } from 'playwright-core'
import { expect, test, vi } from 'vitest'
import { buildHouse, call } from './support/house.ts'

/** As far as a renderer shows it to developer tools. */
interface Fiber {
  readonly type: unknown
  readonly stateNode: unknown
  readonly flags: number
  readonly child: Fiber | null
  readonly sibling: Fiber | null
  readonly alternate: Fiber | null
}

/** Counts, from the next load on, the components that render inside the elements of the selector. */
async function countRenders(page: Page, selector: string): Promise<() => Promise<number>> {
  await page.addInitScript((within) => {
    const performedWork = 1
    const elementOf = (fiber: Fiber | null): Element | null =>
      fiber && (typeof fiber.type === 'string' ? (fiber.stateNode as Element) : elementOf(fiber.child))
    const visit = (fiber: Fiber): void => {
      const isComponent = typeof fiber.type === 'function' || typeof fiber.type === 'object'
      if (isComponent && fiber.flags & performedWork && elementOf(fiber)?.closest(within)) renders.count++
      if (fiber.child === fiber.alternate?.child) return
      for (let child = fiber.child; child; child = child.sibling) visit(child)
    }
    const renders = { count: 0 }
    const hook = {
      supportsFiber: true,
      inject: () => 1,
      onCommitFiberRoot: (_: number, root: { current: Fiber }) => visit(root.current),
      onCommitFiberUnmount: () => undefined,
    }
    Object.assign(globalThis, { renders, __REACT_DEVTOOLS_GLOBAL_HOOK__: hook })
  }, selector)
  return () =>
    page.evaluate(() => {
      const { renders } = globalThis as unknown as { renders: { count: number } }
      return renders.count
    })
}

test('typing renders neither the roster nor the header', async () => {
  const house = await buildHouse()
  const application = await house.start()
  const { page } = application
  const renderCount = await countRenders(page, 'nav, header')
  await call(application, 'signIn')
  await page.reload()
  const field = page.getByRole('group', { name: 'Message composer' }).getByRole('textbox')
  // The first letter marks the agent in the roster as one with a draft.
  await field.fill('A')
  await page.getByTitle('Unsent draft').first().waitFor()
  await field.press('End')

  // The workspace still loads in the background at first, and that does render. On a busy machine it takes long.
  await vi.waitFor(async () => {
    const before = await renderCount()
    expect(before).toBeGreaterThan(0)
    await page.keyboard.type('bcdefghijklmnopqrstuvwxyz', { delay: 20 })
    await expect.poll(() => field.textContent()).toMatch(/^A(b.*z)+$/)
    expect(await renderCount()).toBe(before)
  }, 90_000)
})
