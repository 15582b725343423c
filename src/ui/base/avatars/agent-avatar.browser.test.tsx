import type {} from '@vitest/browser-playwright'
import { afterEach, expect, test, vi } from 'vitest'
import { cdp } from 'vitest/browser'
import { render } from '../kit/testing/render.tsx'
import { AgentAvatar } from './agent-avatar.tsx'

const wait = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms))

async function countFrames() {
  const spy = vi.spyOn(globalThis, 'requestAnimationFrame')
  await wait(250)
  const count = spy.mock.calls.length
  spy.mockRestore()
  return count
}

async function countDrawings() {
  const spy = vi.spyOn(CanvasRenderingContext2D.prototype, 'clearRect')
  await wait(500)
  const count = spy.mock.calls.length
  spy.mockRestore()
  return count
}

const expectMotion = () => expect.poll(countFrames).toBeGreaterThan(0)
const expectStillness = () => expect.poll(countFrames, { timeout: 5000 }).toBe(0)

const preferMotion = (value: string) =>
  cdp().send('Emulation.setEmulatedMedia', { features: [{ name: 'prefers-reduced-motion', value }] })

function setPageHidden(isHidden: boolean) {
  Object.defineProperty(document, 'visibilityState', { configurable: true, value: isHidden ? 'hidden' : 'visible' })
  document.dispatchEvent(new Event('visibilitychange'))
}

afterEach(() => preferMotion('no-preference'))

test('fifty working avatars share one beat, which stands still while nobody can see them', async () => {
  const agents = Array.from({ length: 50 }, (_, index) => ({ id: `agent_${index}` }))
  const { container, rerender } = render(
    <div style={{ height: 400, overflow: 'auto' }}>
      {agents.map((agent) => (
        <AgentAvatar key={agent.id} agent={agent} motion="working" />
      ))}
      <div style={{ height: 3000 }} />
    </div>,
  )
  const expectMotion = () => expect.poll(countDrawings).toBeGreaterThan(0)
  const expectStillness = () => expect.poll(countDrawings, { timeout: 5000 }).toBe(0)
  await expectMotion()
  // All day long: eight steps a second at most, and none of the display's own frames.
  await expect.poll(countFrames).toBe(0)
  expect(await countDrawings()).toBeLessThanOrEqual(5 * agents.length)

  setPageHidden(true)
  await expectStillness()
  setPageHidden(false)
  await expectMotion()

  container.firstElementChild?.scrollTo(0, 2500)
  await expectStillness()
  container.firstElementChild?.scrollTo(0, 0)
  await expectMotion()

  await preferMotion('reduce')
  await expectStillness()
  await preferMotion('no-preference')
  await expectMotion()

  rerender(null)
  await expectStillness()
})

test('an idle character breathes where it can be seen, without keeping the frames going', async () => {
  const { container } = render(<AgentAvatar agent={{ id: 'agent_juniper' }} playful />)
  await expect.poll(() => container.querySelector('canvas')).toBeTruthy()
  const look = () => container.querySelector('canvas')!.toDataURL()
  const countLooks = async () => {
    const looks = new Set<string>()
    for (let index = 0; index < 30; index++) {
      looks.add(look())
      await wait(100)
    }
    return looks.size
  }
  await expectStillness()
  expect(await countLooks()).toBeGreaterThan(2)
  await expectStillness()
  setPageHidden(true)
  expect(await countLooks()).toBe(1)
  setPageHidden(false)
  await preferMotion('reduce')
  // In a page that nobody touches it moves twice a second.
  await wait(1000)
  expect(await countLooks()).toBe(1)
})

test('a playful avatar moves when the mouse comes to its row, and not while it rests there', async () => {
  const { container } = render(
    <button type="button">
      <AgentAvatar agent={{ id: 'agent_juniper' }} playful /> Juniper
    </button>,
  )
  const point = (name: string, pointerType: string) =>
    container.querySelector('button')?.dispatchEvent(new PointerEvent(name, { pointerType, clientX: 5, clientY: 5 }))
  await wait(200)
  point('pointerenter', 'touch')
  await expectStillness()
  point('pointerenter', 'mouse')
  await expectMotion()
  await expectStillness()
  point('pointerleave', 'mouse')
  await expectStillness()
})
