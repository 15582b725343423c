import { type PointerEvent as ReactPointerEvent, type SyntheticEvent, useState } from 'react'
import type { DesktopBridge } from '#bridge/operations.ts'
import { pageBridge } from '../common/page-bridge.ts'
import { useMountEffect } from '../kit/core/use-mount-effect.ts'

const dragRegions = '.desktop-drag, .desktop-agent-browser header'

const controls = [
  'button, a, input, textarea, select, [contenteditable]:not([contenteditable="false"])',
  ...['button', 'link', 'combobox', 'tab', 'separator', 'scrollbar'].map((role) => `[role="${role}"]`),
  '[data-slot="browser-tab-scroll"]',
  '.desktop-window-control',
].join(', ')

/** Whether a press there moves the window: inside a drag region, but not on anything that can be used. */
export function isWindowDragTarget(element: Element): boolean {
  return element.closest(dragRegions) !== null && element.closest(controls) === null
}

const primaryButton = 0
const primaryButtonHeld = 1

const screenPoint = ({ screenX, screenY }: ReactPointerEvent) => ({ x: screenX, y: screenY })

function createWindowDrag(windowDrag: DesktopBridge['windowDrag']) {
  let draggingPointer: number | null = null

  // A step that the core misses costs nothing: the next one carries on.
  const send = (...step: Parameters<typeof windowDrag>) => void windowDrag(...step).catch(() => undefined)

  function finish(): void {
    if (draggingPointer === null) return
    draggingPointer = null
    send('end')
  }

  const finishPointer = (event: ReactPointerEvent) => {
    if (event.pointerId === draggingPointer) finish()
  }

  const handlers = {
    onPointerDownCapture(event: ReactPointerEvent) {
      const target = event.target as Element
      if (draggingPointer !== null || event.button !== primaryButton || !isWindowDragTarget(target)) return
      draggingPointer = event.pointerId
      target.closest(dragRegions)!.setPointerCapture(event.pointerId)
      send('start', screenPoint(event))
    },
    onPointerMoveCapture(event: ReactPointerEvent) {
      if (event.pointerId !== draggingPointer) return
      if (event.buttons & primaryButtonHeld) send('move')
      else finish()
    },
    onPointerUpCapture(event: ReactPointerEvent) {
      if (event.pointerId !== draggingPointer) return
      send('move', screenPoint(event))
      finish()
    },
    onPointerCancelCapture: finishPointer,
    onLostPointerCaptureCapture: finishPointer,
    onDoubleClickCapture(event: SyntheticEvent) {
      if (!isWindowDragTarget(event.target as Element)) return
      event.preventDefault()
      send('double-click')
    },
  }
  return { handlers, finish }
}

/** What the window's frame needs to be dragged: by the system, or step by step through the core. */
export function useWindowDrag() {
  const [drag] = useState(() =>
    pageBridge.appInfo?.windowDrag === 'manual' && pageBridge.windowDrag
      ? createWindowDrag(pageBridge.windowDrag)
      : null,
  )
  useMountEffect(() => drag?.finish)
  return { 'data-window-drag': pageBridge.appInfo?.windowDrag ?? 'native', ...drag?.handlers } as const
}
