import { useState } from 'react'
import { expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from '#ui/base/kit/testing/render.tsx'
import { paneElementIds } from './pane-limits.ts'
import { PaneResizeHandle } from './pane-resize-handle.tsx'

const onResize = vi.fn()

function Layout({ width = 1200 }: { width?: number }) {
  const [collapsed, setCollapsed] = useState(false)
  return (
    <div data-testid="layout" style={{ display: 'flex', width, height: 100 }}>
      <nav
        id={paneElementIds.navigation}
        style={{ width: collapsed ? 88 : 'var(--desktop-navigation-custom, 300px)', flex: 'none' }}
      />
      <PaneResizeHandle
        pane="navigation"
        label="Resize agents"
        collapsed={collapsed}
        onCollapsedChange={setCollapsed}
        onResize={onResize}
      />
      <main style={{ flex: 1 }} />
      <PaneResizeHandle pane="inspector" label="Resize panel" onResize={onResize} />
      <aside id={paneElementIds.inspector} style={{ width: 'var(--desktop-inspector-custom, 400px)', flex: 'none' }} />
    </div>
  )
}

const widthOf = (pane: 'navigation' | 'inspector') => document.getElementById(paneElementIds[pane])!.offsetWidth
const divider = (name: string) => page.getByRole('separator', { name })

/** Real pointer events, with the button held from the first place to the last. */
async function drag(name: string, distances: readonly number[], check?: () => void) {
  const element = divider(name).element() as HTMLElement
  const { left, top } = element.getBoundingClientRect()
  const at = (type: string, distance: number) =>
    element.dispatchEvent(
      new PointerEvent(type, { bubbles: true, pointerId: 1, button: 0, clientX: left + distance, clientY: top + 50 }),
    )
  // No real pointer stands behind these events, so there is none to capture.
  element.setPointerCapture = () => undefined
  at('pointerdown', 0)
  for (const distance of distances) at('pointermove', distance)
  check?.()
  at('pointerup', distances.at(-1) ?? 0)
}

test('a drag moves the pane at once and is saved once', async () => {
  onResize.mockClear()
  render(<Layout />)
  await drag('Resize panel', [-10, -40, -60], () => {
    expect(widthOf('inspector')).toBe(460)
    expect(onResize).not.toHaveBeenCalled()
  })
  expect(onResize.mock.calls).toEqual([[460]])
  await drag('Resize panel', [-500])
  expect(onResize.mock.lastCall).toEqual([476])
  await drag('Resize panel', [5, 0])
  expect(onResize).toHaveBeenCalledTimes(2)
  await expect.element(divider('Resize panel')).toHaveAttribute('aria-valuemax', '476')
})

test('the navigation snaps to its narrow form and comes back as it was', async () => {
  onResize.mockClear()
  render(<Layout />)
  await drag('Resize agents', [-20, -145])
  await expect.poll(() => widthOf('navigation')).toBe(88)
  expect(onResize).not.toHaveBeenCalled()
  await expect.element(divider('Resize agents')).toHaveAttribute('aria-valuemin', '88')
  await drag('Resize agents', [80])
  await expect.poll(() => widthOf('navigation')).toBe(288)
})

test('the keyboard moves a divider, and a double click gives the pane its own width back', async () => {
  onResize.mockClear()
  render(<Layout />)
  ;(divider('Resize panel').element() as HTMLElement).focus()
  await userEvent.keyboard('{Shift>}{ArrowLeft}{/Shift}{ArrowRight}{Home}{End}')
  expect(onResize.mock.calls).toEqual([[464], [448], [352], [476]])
  await userEvent.dblClick(divider('Resize panel'))
  expect(onResize.mock.lastCall).toEqual([null])
  expect(widthOf('inspector')).toBe(400)

  ;(divider('Resize agents').element() as HTMLElement).focus()
  await userEvent.keyboard('{Home}{ArrowLeft}')
  await expect.poll(() => widthOf('navigation')).toBe(88)
  await userEvent.keyboard('{ArrowRight}')
  await expect.poll(() => widthOf('navigation')).toBe(224)
})
