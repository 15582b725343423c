import { readFile } from 'node:fs/promises'
import type { MainWindow, Rectangle } from '#platform/contract.ts'
import { writePrivateFile } from '#machine/private-files.ts'
import { isObject } from '#shared/checks.ts'
import { createSerialQueue } from '#shared/serial-queue.ts'

const defaultSize = { width: 1440, height: 940 } as const
export const minimumSize = { width: 760, height: 620 } as const

export interface SavedWindowState {
  readonly width: number
  readonly height: number
  readonly x?: number
  readonly y?: number
  readonly maximized: boolean
}

const titleBarHeight = 40
const reachableWidth = 96

function fitLength(saved: number, minimum: number, available: readonly number[]): number {
  return Math.max(minimum, Math.min(saved, Math.max(minimum, ...available)))
}

/** The size of the very first window: with its frame it fits on the largest display. */
export function chooseFirstSize(workAreas: readonly Rectangle[]): { width: number; height: number } {
  const widths = workAreas.map(({ width }) => width)
  const heights = workAreas.map(({ height }) => height - titleBarHeight)
  return {
    width: fitLength(defaultSize.width, minimumSize.width, widths),
    height: fitLength(defaultSize.height, minimumSize.height, heights),
  }
}

/** A saved place on the displays of today: never larger than they are, and with a title bar that can be reached. */
export function fitSavedWindowState(saved: unknown, workAreas: readonly Rectangle[]): SavedWindowState | null {
  if (!isObject(saved)) return null
  const [x, y, savedWidth, savedHeight] = [saved.x, saved.y, saved.width, saved.height] as number[]
  if (![x, y, savedWidth, savedHeight].every(Number.isSafeInteger) || savedWidth! <= 0 || savedHeight! <= 0) return null
  const areaWidths = workAreas.map((area) => area.width)
  const areaHeights = workAreas.map((area) => area.height)
  const width = fitLength(savedWidth!, minimumSize.width, areaWidths)
  const height = fitLength(savedHeight!, minimumSize.height, areaHeights)
  const isReachable = workAreas.some(
    (area) =>
      y! >= area.y &&
      y! + titleBarHeight <= area.y + area.height &&
      Math.min(x! + width, area.x + area.width) - Math.max(x!, area.x) >= reachableWidth,
  )
  return { width, height, ...(isReachable && { x: x!, y: y! }), maximized: saved.maximized === true }
}

/** As it was written, or null. */
export async function readWindowState(file: string): Promise<unknown> {
  try {
    return JSON.parse(await readFile(file, 'utf8'))
  } catch {
    return null
  }
}

const saveDelayMs = 250

/** Saves the window's place a moment after each change, and at once when it closes. */
export function keepWindowState(window: MainWindow, file: string, track: (work: Promise<unknown>) => unknown): void {
  const writes = createSerialQueue()
  let timer: NodeJS.Timeout | undefined

  function save(): void {
    const state = JSON.stringify({ ...placeOf(window.normalBounds()), maximized: window.isMaximized() })
    // The next change tries again.
    track(writes.run(() => writePrivateFile(file, state)).catch(() => undefined))
  }

  function saveSoon(): void {
    clearTimeout(timer)
    timer = setTimeout(() => {
      if (!window.isDestroyed()) save()
    }, saveDelayMs)
  }

  window.onMoved(saveSoon)
  window.onResized(saveSoon)
  window.onClose(() => {
    clearTimeout(timer)
    save()
  })
}

const placeOf = ({ x, y, width, height }: Rectangle): Rectangle => ({ x, y, width, height })
