import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import { ScrollArea, type ScrollAreaProps } from './scroll-area.tsx'
import { render } from './testing/render.tsx'

const settled = async () => {
  for (let frame = 0; frame < 3; frame += 1) await new Promise(requestAnimationFrame)
}

function show(props: ScrollAreaProps, height: number) {
  const view = (contentHeight: number) => (
    <ScrollArea {...props} style={{ width: 200, height: 100 }}>
      <div style={{ height: contentHeight }} />
    </ScrollArea>
  )
  const { container, rerender } = render(view(height))
  const viewport = container.querySelector<HTMLElement>('[data-slot=scroll-area-viewport]')
  if (!viewport) throw new Error('no viewport')
  return { container, viewport, resize: (contentHeight: number) => rerender(view(contentHeight)) }
}

test.each([
  { above: 0, from: 300, to: 380, expected: 280 },
  { above: 2, from: 300, to: 380, expected: 280 },
  { above: 3, from: 300, to: 380, expected: 197 },
  { above: 50, from: 300, to: 260, expected: 150 },
])('$above px above the end, content going from $from to $to px', async ({ above, from, to, expected }) => {
  const { viewport, resize } = show({ followEnd: true }, from)
  viewport.scrollTop = from - 100 - above
  await settled()
  resize(to)
  await settled()
  expect(viewport.scrollTop).toBe(expected)
})

test('a view that was moved along with what came in above it stays there', async () => {
  const { viewport, resize } = show({ followEnd: true }, 300)
  viewport.scrollTop = 150
  await settled()
  resize(380)
  viewport.scrollTop += 80
  await settled()
  expect(viewport.scrollTop).toBe(230)
})

test('the end stays in view when something below takes room', async () => {
  const { container, viewport } = show({ followEnd: true }, 300)
  viewport.scrollTop = 200
  await settled()
  container.querySelector<HTMLElement>('[data-slot=scroll-area]')!.style.height = '60px'
  await settled()
  expect(viewport.scrollTop).toBe(240)
})

test('the fade is as long as the hidden content, up to its limit', async () => {
  const { viewport } = show({ fade: 'end' }, 300)
  const opaqueUntil = async (above: number) => {
    viewport.scrollTop = 200 - above
    await settled()
    return /rgb\(0, 0, 0\) (.+), rgba/.exec(getComputedStyle(viewport).maskImage)?.[1]
  }
  expect([await opaqueUntil(0), await opaqueUntil(10), await opaqueUntil(150)]).toEqual([
    '100%',
    'calc(100% - 10px)',
    'calc(100% - 32px)',
  ])
})

test('what is brought into view stands clear of the fade', () => {
  const { container } = render(
    <ScrollArea fade="end" style={{ width: 200, height: 100 }}>
      <button type="button" style={{ display: 'block', height: 20, margin: '90px 0 200px' }} />
    </ScrollArea>,
  )
  const button = container.querySelector('button')!
  button.scrollIntoView({ block: 'nearest' })
  const area = container.querySelector('[data-slot=scroll-area]')!
  expect(area.getBoundingClientRect().bottom - button.getBoundingClientRect().bottom).toBe(32)
})

test('the button to the end shows itself only while there is more below', async () => {
  const { viewport, resize } = show({ scrollToEnd: 'Jump to latest' }, 60)
  const button = page.getByLabelText('Jump to latest')
  await expect.element(button).not.toBeVisible()
  resize(400)
  await expect.element(button).toBeVisible()
  await button.click()
  await expect.poll(() => viewport.scrollTop).toBe(300)
  await expect.element(button).not.toBeVisible()
})

test.each([
  ['block', 100],
  ['flex', 80],
])('scrolls inside a %s that has only a maximum height', async (display, height) => {
  const { container } = render(
    <div style={{ display, flexDirection: 'column', maxHeight: 100 }}>
      {display === 'flex' && <div style={{ height: 20, flexShrink: 0 }} />}
      <ScrollArea>
        <div style={{ height: 300 }} />
      </ScrollArea>
    </div>,
  )
  const viewport = container.querySelector('[data-slot=scroll-area-viewport]')!
  expect([viewport.clientHeight, viewport.scrollHeight]).toEqual([height, 300])
})

test.each([
  ['vertical', 1, 0],
  ['horizontal', 1, 0],
  ['both', 2, 1],
] as const)('%s: bars and corner', async (scrollbars, bars, corners) => {
  const { container } = render(
    <ScrollArea scrollbars={scrollbars} style={{ width: 100, height: 100 }}>
      <div style={{ width: 300, height: 300 }} />
    </ScrollArea>,
  )
  await settled()
  expect(container.querySelectorAll('[data-slot=scroll-area-scrollbar]')).toHaveLength(bars)
  expect(container.querySelectorAll('[data-slot=scroll-area]>[aria-hidden=true]:not([data-slot])')).toHaveLength(
    corners,
  )
})
