import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { render } from '../kit/testing/render.tsx'
import { Text } from '../kit/text.tsx'
import { calmMotion } from './calm-motion.ts'
import { DotGridSpinner } from './dot-grid-spinner.tsx'
import { isLeftAlone } from './left-alone.ts'
import { watchForTouch } from './watch-for-touch.ts'

let end: () => void
beforeEach(() => {
  end = calmMotion()
})
afterEach(() => end())

const wait = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms))

const [film, sheen] = ['tui-film', 'tui-sheen'].map(
  (name) => () =>
    document.getAnimations().find((animation) => animation instanceof CSSAnimation && animation.animationName === name),
)

/** How far it gets in a while that is shorter than a round, in ms for each second. */
async function progress(animation: Animation) {
  const round = Number(animation.effect!.getComputedTiming().duration)
  const before = Number(animation.currentTime)
  const start = performance.now()
  await wait(700)
  const moved = (Number(animation.currentTime) - before + round) % round
  return (1000 * moved) / (performance.now() - start)
}

test('the working mark and the sheen keep their pace in steps, and stand still where nobody sees them', async () => {
  const { container, rerender } = render(
    <div style={{ height: 200, overflow: 'auto' }}>
      <DotGridSpinner />
      <Text sheen className="text-ui-compact text-fg-muted">
        Working…
      </Text>
      <div style={{ height: 3000 }} />
    </div>,
  )
  for (const find of [film!, sheen!]) {
    await expect.poll(() => find()?.playState).toBe('paused')
    // A busy machine misses a beat now and then.
    await expect.poll(async () => Math.abs((await progress(find()!)) - 1000)).toBeLessThan(300)
  }
  container.firstElementChild!.scrollTo(0, 2500)
  await expect.poll(() => progress(film!()!)).toBe(0)
  await expect.poll(() => progress(sheen!()!)).toBe(0)
  container.firstElementChild!.scrollTo(0, 0)
  await expect.poll(() => progress(film!()!)).toBeGreaterThan(0)

  const gone = film!()!
  rerender(null)
  expect(await progress(gone)).toBe(0)
  expect(gone.playState).toBe('idle')
})

test('the caret rests in a window that nobody touches, and blinks again with the next key', () => {
  vi.useFakeTimers()
  const endWatch = watchForTouch()
  try {
    const { container } = render(<input />)
    const field = container.querySelector('input')!
    field.focus()
    const caret = () => getComputedStyle(field).getPropertyValue('caret-animation')
    vi.advanceTimersByTime(15_000)
    field.dispatchEvent(new KeyboardEvent('keydown', { key: 'a' }))
    vi.advanceTimersByTime(15_000)
    expect([isLeftAlone(), caret()]).toEqual([false, 'auto'])
    vi.advanceTimersByTime(10_000)
    expect([isLeftAlone(), caret()]).toEqual([true, 'manual'])
    field.dispatchEvent(new KeyboardEvent('keydown', { key: 'b' }))
    expect([isLeftAlone(), caret()]).toEqual([false, 'auto'])
  } finally {
    endWatch()
    vi.useRealTimers()
  }
})
