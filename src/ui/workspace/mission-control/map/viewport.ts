import { createSnapshotStore, type ReadableStore } from '#shared/snapshot-store.ts'
import { prefersReducedMotion } from '#ui/base/common/page-attention.ts'
import type { Box } from './card-layout.ts'
import {
  cardView,
  centredOn,
  farNameSize,
  firstView,
  fitView,
  onScreen,
  type Point,
  type Size,
  type View,
  viewBetween,
  zoomAt,
  zoomLevelOf,
} from './view-transform.ts'

/** What the viewport writes to directly: the map is never rendered for a movement. */
export interface MapElements {
  readonly root: HTMLElement
  /** Holds the cards. */
  readonly world: HTMLElement
  /** Its children stand at the height of the map that their `data-y` names, whatever its zoom. */
  readonly labels: HTMLElement
  readonly readout: HTMLElement
}

export interface RestingView {
  readonly view: View
  readonly screen: Size
}

export interface MapViewport {
  /** Width by height of the room, in quarters. */
  readonly aspect: ReadableStore<number>
  /** Where the view stands between two movements. */
  readonly resting: ReadableStore<RestingView>
  attach(elements: MapElements, onMove: () => void): () => void
  /**
   * The map has this size now. Until the person moves it, it is shown whole, or the urgent part of a large one. After
   * that, a card that they read stays where it is: `shiftAt` tells how far the one in the middle has moved on the map.
   */
  setMap(size: Size, urgent: Size | null, shiftAt: (middle: Point) => Point): void
  fit(): void
  /** Without a point, around the middle. */
  zoomBy(factor: number, point?: Point): void
  panBy(x: number, y: number): void
  showCard(box: Box): void
  /** Brings the place into view when it is not well inside. */
  reveal(box: Box): void
  /** Where something of the map stands on the screen. */
  place(box: Box): RestingView & { readonly box: Box }
}

const animationMs = 280
const restAfterMs = 140
const revealMargin = 80
/** Threads are mere specks there, and each of them would make every movement slower. */
const tinyZoom = 0.125

export function createMapViewport(): MapViewport {
  const aspect = createSnapshotStore(2)
  const resting = createSnapshotStore<RestingView>({ view: { x: 0, y: 0, k: 1 }, screen: { width: 0, height: 0 } })
  let { view, screen } = resting.getSnapshot()
  let map: Size = { width: 1, height: 1 }
  let urgentPart: Size | null = null
  let elements: MapElements | null = null
  let tellMove: () => void = () => undefined
  let isMoved = false
  /** The person asked for all of it. */
  let isWholeWanted = false
  let writtenZoom = 0
  /** Where an animation leads, so that quick steps add up. */
  let goal: View | null = null
  let frame = 0
  let restTimer: ReturnType<typeof setTimeout> | undefined

  function setLayers(areMoving: boolean): void {
    if (!elements) return
    elements.world.style.willChange = elements.labels.style.willChange = areMoving ? 'transform' : ''
  }

  function rest(): void {
    setLayers(false)
    resting.set({ view, screen })
  }

  function write(): void {
    if (!elements) return
    const { root, world, labels, readout } = elements
    const { x, y, k } = view
    const move = `translate(${x}px, ${y}px)`
    world.style.transform = `${move} scale(${k})`
    labels.style.transform = move
    // Anything more than a movement would make the browser draw the whole map anew.
    if (k === writtenZoom) return
    writtenZoom = k
    root.dataset.zoom = zoomLevelOf(view)
    root.toggleAttribute('data-tiny', k < tinyZoom)
    root.style.setProperty('--far-name-size', `${farNameSize(view)}px`)
    readout.textContent = `${Math.round(k * 100)}%`
    for (const label of labels.children as HTMLCollectionOf<HTMLElement>)
      label.style.top = `${Number(label.dataset.y) * k}px`
  }

  function show(next: View): void {
    // Moved alone, a layer of its own is only shifted. Scaled, it would be blurred, and take much memory.
    setLayers(next.k === view.k)
    view = next
    write()
    tellMove()
    clearTimeout(restTimer)
    restTimer = setTimeout(rest, restAfterMs)
  }

  function stop(): void {
    cancelAnimationFrame(frame)
    goal = null
  }

  function jump(next: View): void {
    stop()
    isMoved = true
    show(next)
  }

  function animate(to: View): void {
    if (prefersReducedMotion()) return jump(to)
    stop()
    goal = to
    isMoved = true
    const from = view
    const startedAt = performance.now()
    const step = (now: number) => {
      const progress = Math.min(1, Math.max(0, (now - startedAt) / animationMs))
      show(viewBetween(from, to, progress))
      if (progress < 1) frame = requestAnimationFrame(step)
      else goal = null
    }
    frame = requestAnimationFrame(step)
  }

  const middle = () => ({ x: screen.width / 2, y: screen.height / 2 })
  const fitted = () => fitView(screen, map)

  function showUnmoved(): void {
    stop()
    show(isWholeWanted ? fitted() : firstView(screen, map, urgentPart))
  }

  return {
    aspect,
    resting,
    attach(next, onMove) {
      elements = next
      tellMove = onMove
      const observer = new ResizeObserver(([entry]) => {
        const { width, height } = entry!.contentRect
        if (width === 0 || height === 0) return
        screen = { width, height }
        if (!isMoved) {
          aspect.set(Math.max(0.25, Math.round((width / height) * 4) / 4))
          showUnmoved()
        } else rest()
      })
      observer.observe(next.root)
      return () => {
        observer.disconnect()
        stop()
        clearTimeout(restTimer)
        elements = null
      }
    },
    setMap(size, urgent, shiftAt) {
      map = size
      urgentPart = urgent
      // Its labels may be new.
      writtenZoom = 0
      if (screen.width === 0) return
      if (!isMoved) return showUnmoved()
      const next = goal ?? view
      const { x, y, k } = next
      // From far away nothing is read, and the whole might go out of sight.
      if (zoomLevelOf(next) === 'far') return write()
      const shift = shiftAt({ x: (middle().x - x) / k, y: (middle().y - y) / k })
      if (shift.x === 0 && shift.y === 0) write()
      else jump({ x: x - shift.x * k, y: y - shift.y * k, k })
    },
    fit() {
      animate(fitted())
      isMoved = false
      isWholeWanted = true
    },
    zoomBy(factor, point) {
      if (point) jump(zoomAt(view, factor, point, fitted()))
      else animate(zoomAt(goal ?? view, factor, middle(), fitted()))
    },
    panBy: (x, y) => jump({ ...view, x: view.x + x, y: view.y + y }),
    showCard: (box) => animate(cardView(box, screen)),
    reveal(box) {
      const { x, y, w, h } = onScreen(box, view)
      const [centreX, centreY] = [x + w / 2, y + h / 2]
      const isInside =
        centreX >= revealMargin &&
        centreX <= screen.width - revealMargin &&
        centreY >= revealMargin &&
        centreY <= screen.height - revealMargin
      if (!isInside) jump(centredOn(box, view.k, screen))
    },
    place: (box) => ({ view, screen, box: onScreen(box, view) }),
  }
}
