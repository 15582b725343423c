import { expect, test } from 'vitest'
import { userEvent } from 'vitest/browser'
import { render } from '#ui/base/kit/testing/render.tsx'
import { createFollowEnd } from './follow-end.ts'
import { MessageScroller } from './message-scroller.tsx'

test('the bar shows where the reader is while the mouse is over the view, and can be dragged', async () => {
  const { container } = render(
    <div style={{ height: 400 }}>
      <MessageScroller label="Conversation" followEnd={createFollowEnd()} topFade={false} viewportRef={null}>
        <div style={{ height: 4000 }} />
      </MessageScroller>
    </div>,
  )
  const view = container.querySelector<HTMLElement>('[role=region]')!
  const bar = container.querySelector<HTMLElement>('[data-slot=scroll-area-scrollbar]')!
  const thumb = bar.querySelector<HTMLElement>('[data-slot=scroll-area-thumb]')!
  const placeOf = (element: Element) => {
    const { top, height } = element.getBoundingClientRect()
    return [Math.round(top - view.getBoundingClientRect().top), Math.round(height)]
  }
  await userEvent.hover(view)
  await expect.poll(() => getComputedStyle(bar).opacity).toBe('1')
  view.scrollTop = 1800
  await expect.poll(() => placeOf(thumb)).toEqual([180, 40])

  const drag = (type: string, clientY: number) =>
    thumb.dispatchEvent(new PointerEvent(type, { clientY, pointerId: 1, buttons: 1, bubbles: true }))
  bar.setPointerCapture = () => undefined
  drag('pointerdown', 100)
  drag('pointermove', 136)
  expect(Math.abs(view.scrollTop - 2160)).toBeLessThan(10)
  await expect.poll(() => placeOf(thumb)[0]).toBe(216)
})
