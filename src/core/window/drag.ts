import type { DragPhase, DragPoint } from '#bridge/records.ts'
import type { MainWindow } from '#platform/contract.ts'
import { isFiniteNumber, isObject } from '#shared/checks.ts'
import { createSerialQueue } from '#shared/serial-queue.ts'
import { ignoreFailure } from '../ignore-failure.ts'
import { majorVersion } from './material.ts'

/** One system release drops the native drag region's events, so there the page drags the window itself. */
export function usesManualWindowDrag(platform: NodeJS.Platform, osVersion: string): boolean {
  return platform === 'darwin' && majorVersion(osVersion) === 27
}

export function parseDragPoint(value: unknown): DragPoint | null {
  if (!isObject(value) || !isFiniteNumber(value.x) || !isFiniteNumber(value.y)) return null
  return { x: value.x, y: value.y }
}

type DraggedWindow = Pick<
  MainWindow,
  | 'bounds'
  | 'normalBounds'
  | 'isDestroyed'
  | 'isFullScreen'
  | 'isMaximized'
  | 'maximize'
  | 'minimize'
  | 'restore'
  | 'setPosition'
>

export interface WindowDrag {
  handle(phase: DragPhase, point?: unknown): void
  end(): void
}

interface Drag {
  readonly start: DragPoint
  readonly isMaximized: boolean
  readonly bounds: { readonly x: number; readonly y: number; readonly width: number }
  readonly isMoving: boolean
}

const startDistance = 4

/** Where a maximised window's normal bounds go so that the cursor keeps its place along the title bar. */
function restoredBounds(drag: Drag, normalWidth: number): Drag['bounds'] {
  const { start, bounds } = drag
  const share = (start.x - bounds.x) / bounds.width
  return { x: Math.round(start.x - normalWidth * share), y: bounds.y, width: normalWidth }
}

export function createWindowDrag(
  window: DraggedWindow,
  cursorPoint: () => unknown,
  doubleClickAction: () => string | null,
): WindowDrag {
  const steps = createSerialQueue()
  const run = (step: () => Promise<void>) => ignoreFailure(steps.run(step))
  let drag: Drag | null = null

  function move(point: DragPoint, current: Drag): void {
    const x = point.x - current.start.x
    const y = point.y - current.start.y
    if (!current.isMoving && Math.hypot(x, y) < startDistance) return
    let { bounds } = current
    if (!current.isMoving) {
      if (current.isMaximized) {
        bounds = restoredBounds(current, window.normalBounds().width)
        run(() => window.restore())
      }
      drag = { ...current, bounds, isMoving: true }
    }
    run(() => window.setPosition(Math.round(bounds.x + x), Math.round(bounds.y + y)))
  }

  return {
    end() {
      drag = null
    },
    handle(phase, given) {
      if (phase === 'end' || window.isDestroyed() || window.isFullScreen()) {
        drag = null
        return
      }
      if (phase === 'double-click') {
        drag = null
        const action = doubleClickAction()
        if (action === 'Minimize') run(() => window.minimize())
        else if (action !== 'None') run(() => (window.isMaximized() ? window.restore() : window.maximize()))
        return
      }
      const point = parseDragPoint(given ?? cursorPoint())
      if (phase === 'start') {
        drag = point && { start: point, bounds: window.bounds(), isMaximized: window.isMaximized(), isMoving: false }
      } else if (phase === 'move' && point && drag) {
        move(point, drag)
      }
    },
  }
}
