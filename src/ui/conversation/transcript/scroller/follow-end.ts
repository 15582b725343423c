import { createSnapshotStore, type ReadableStore } from '#shared/snapshot-store.ts'

/** Keeps the newest content in view for as long as the reader has not scrolled away. Its snapshot: whether it does. */
export interface FollowEnd extends ReadableStore<boolean> {
  /** `column` holds the content that grows inside the scrolling `container`. Returns what detaches it. */
  attach(container: HTMLElement, column: HTMLElement): () => void
  /** Glides to the end, however far it is. */
  follow(): void
  /** The same for a message that was sent, however often its view begins anew. */
  followOnce(messageId: string): void
  /** Shows the end at once, for a conversation that has just been opened. */
  open(): void
  /** Shows the beginning of something that stands further up, or the end if both are in view. */
  openAt(place: HTMLElement): void
}

const tolerance = 2
const glideMs = 110
/** What was loaded with the conversation finds its size within this time. It settles without a glide. */
const settlingMs = 1000
/** What the reader opens finds its size within this time, also when it has to be loaded first. */
const openingMs = 1500
/** Long enough for the browser to begin a scroll that the reader asked for. */
const intentMs = 150
const readerInputs = ['wheel', 'touchmove', 'keydown', 'pointerdown', 'pointermove'] as const

const isCalm = () => matchMedia('(prefers-reduced-motion: reduce)').matches
const upwardKeys = new Set(['ArrowUp', 'PageUp', 'Home'])

/** Whether a key would move a caret, a selection or what is read in a chart, rather than scroll. */
function isForField({ target }: Event): boolean {
  return (
    target instanceof Element &&
    target.closest('input, textarea, select, [contenteditable], [role=radio], [data-reads-keys]') !== null
  )
}

/** A field that somebody writes in holds still, however the content above it grows. */
const isWriting = (container: HTMLElement): boolean =>
  document.activeElement !== null &&
  container.contains(document.activeElement) &&
  document.activeElement.matches('input, textarea')

export function isUpwardKey(event: KeyboardEvent): boolean {
  return upwardKeys.has(event.key) && !event.defaultPrevented && !isForField(event)
}

const riseStepMs = 8

/**
 * Slows down towards the end, in whole pixels: between them, letters are blurred. Held between its steps, the view costs
 * the frames that come then nothing.
 */
function risingFrom(distance: number): [Keyframe[], KeyframeAnimationOptions] {
  const steps = Math.ceil((glideMs * Math.log(2 * distance)) / riseStepMs)
  const holds: { height: number; until: number }[] = []
  for (let step = 0; step < steps; step++) {
    const height = Math.round(distance * Math.exp((-step * riseStepMs) / glideMs))
    if (holds.at(-1)?.height === height) holds.at(-1)!.until = step + 1
    else holds.push({ height, until: step + 1 })
  }
  const stops = holds.map(({ height, until }, index) => {
    const times = [holds[index - 1]?.until ?? 0, until].map((time) => `${((100 * time) / steps).toFixed(2)}%`)
    return `${1 - height / distance} ${times.join(' ')}`
  })
  return [
    [{ transform: `translateY(${distance}px)` }, { transform: 'translateY(0)' }],
    { duration: steps * riseStepMs, easing: stops.length > 1 ? `linear(${stops.join(', ')})` : 'step-end' },
  ]
}

export function createFollowEnd(): FollowEnd {
  const following = createSnapshotStore(true)
  const followed = new Set<string>()
  let attached: Pick<FollowEnd, 'follow' | 'open' | 'openAt'> | null = null

  const attach = (container: HTMLElement, column: HTMLElement) => {
    let frame = 0
    let frameTime: number | null = null
    let glidesFar = false
    /** Where the view stood last. */
    let placed = { top: 0, height: 0, room: 0 }
    let openedAt = -Infinity
    let inputAt = -Infinity
    let intentTimer: ReturnType<typeof setTimeout> | undefined
    let isPressed = false
    /** It may open something below it, and would be pushed out of view by the end. */
    let clicked: { readonly control: Element; readonly at: number; readonly top: number } | null = null

    const distance = () => container.scrollHeight - container.clientHeight - container.scrollTop
    const remember = () => {
      placed = { top: container.scrollTop, height: container.scrollHeight, room: container.clientHeight }
    }
    const stop = () => {
      cancelAnimationFrame(frame)
      frame = 0
      frameTime = null
      glidesFar = false
    }
    const release = () => {
      following.set(false)
      stop()
    }
    const topOf = (control: Element) => control.getBoundingClientRect().top - column.getBoundingClientRect().top
    /** How much of the end has to stay below the view, so that what the reader has just clicked does not leave it. */
    const keptBelow = () => {
      if (!clicked) return 0
      const { control, at, top } = clicked
      const isGone = !control.isConnected
      // A button that shows how a text goes on makes room for it, however long that takes.
      if (isGone ? !control.hasAttribute('data-continues') : performance.now() - at > openingMs) return 0
      if (isGone) clicked = null
      const clearance = parseFloat(getComputedStyle(container).scrollPaddingTop) || 0
      const reach = column.getBoundingClientRect().height - (isGone ? top : topOf(control))
      return Math.max(0, reach + clearance - container.clientHeight)
    }
    const jump = () => {
      container.scrollTop += Math.max(0, distance() - keptBelow())
      remember()
      if (distance() > tolerance) release()
    }

    const glide = (now: number) => {
      const left = distance()
      if (!following.getSnapshot() || left <= 0.5) return stop()
      const elapsed = frameTime === null ? 16 : now - frameTime
      frameTime = now
      const before = container.scrollTop
      container.scrollTop = before + Math.max(1, left * (1 - Math.exp(-elapsed / glideMs)))
      remember()
      // The last fraction of a pixel may be out of reach.
      if (container.scrollTop === before) return stop()
      frame = requestAnimationFrame(glide)
    }
    let rise: { readonly from: number; readonly animation: Animation } | null = null
    /** Goes to the end at once, while the browser raises it from where it stood: to scroll in each frame costs far more. */
    const raise = () => {
      const sinceRise = Number(rise?.animation.currentTime ?? Infinity)
      const left = rise ? rise.from * Math.exp(-sinceRise / glideMs) : 0
      const before = container.scrollTop
      jump()
      const from = Math.floor(container.scrollTop - before + left)
      rise?.animation.cancel()
      rise = null
      if (from < 1 || from > container.clientHeight) return
      const animation = column.animate(...risingFrom(from))
      // Told when it began, the browser needs no further frame to find out.
      animation.startTime = document.timeline.currentTime
      rise = { from, animation }
    }
    const start = () => {
      // What is being selected or clicked stays under the pointer.
      if (isPressed) return
      if (isCalm() || isWriting(container) || performance.now() - openedAt < settlingMs) jump()
      else if (glidesFar) frame ||= requestAnimationFrame(glide)
      else if (distance() > 0.5) raise()
    }

    const follow = () => {
      clicked = null
      following.set(true)
      glidesFar = true
      start()
    }
    const returnIfStill = (top: number) => {
      if (listeners.signal.aborted || Math.abs(container.scrollTop - top) >= 1) return
      following.set(true)
      start()
    }
    /** The reader wants to go up. When nothing moves, because all is in view, the end is still where they are. */
    const leave = () => {
      if (!following.getSnapshot()) return
      release()
      // The browser may have scrolled before it tells of the wheel.
      const { top } = placed
      clearTimeout(intentTimer)
      intentTimer = setTimeout(() => {
        // A busy page hears of the scroll with its next frames.
        requestAnimationFrame(() => requestAnimationFrame(() => returnIfStill(top)))
      }, intentMs)
    }

    const onScroll = () => {
      const hasMoved = Math.abs(container.scrollTop - placed.top) >= 1
      const hasResized = Math.abs(container.scrollHeight - placed.height) >= 1 || container.clientHeight !== placed.room
      remember()
      if (!hasMoved) return
      if (distance() <= tolerance) following.set(true)
      // The browser moves the view too, when it or something above it changes its size.
      else if (!hasResized || performance.now() - inputAt < intentMs) release()
      else if (following.getSnapshot()) start()
    }
    const noteInput = (event: Event) => {
      if (!(event instanceof PointerEvent) || event.buttons !== 0) inputAt = performance.now()
    }
    const onWheel = ({ deltaY }: WheelEvent) => {
      if (deltaY < 0) leave()
    }
    const onKeyDown = (event: KeyboardEvent) => {
      if (isUpwardKey(event)) leave()
      // The browser would go to where the end is now, which a growing answer leaves behind.
      if (event.key !== 'End' || event.target !== container || event.shiftKey) return
      event.preventDefault()
      follow()
    }
    const press = ({ button }: PointerEvent) => {
      if (button !== 0) return
      isPressed = true
      stop()
      if (rise?.animation.playState === 'running') rise.animation.pause()
    }
    const letGo = ({ buttons }: PointerEvent) => {
      if (!isPressed || buttons % 2 === 1) return
      isPressed = false
      if (rise?.animation.playState === 'paused') rise.animation.play()
      if (following.getSnapshot()) start()
    }
    const noteClick = ({ target }: MouseEvent) => {
      const control = target instanceof Element && target.closest('button')
      clicked = control ? { control, at: performance.now(), top: topOf(control) } : null
    }
    const sizes = new ResizeObserver((entries) => {
      if (!following.getSnapshot()) return
      if (entries.some(({ target }) => target === container)) jump()
      else if (distance() > 0.5) start()
    })

    const listeners = new AbortController()
    const options = { passive: true, signal: listeners.signal }
    container.addEventListener('scroll', onScroll, options)
    container.addEventListener('wheel', onWheel, options)
    container.addEventListener('touchmove', leave, options)
    container.addEventListener('keydown', onKeyDown, { signal: listeners.signal })
    container.addEventListener('pointerdown', press, options)
    container.addEventListener('click', noteClick, options)
    // A release over another window is not heard of, only a move without the button.
    for (const type of ['pointerup', 'pointercancel', 'pointermove'] as const)
      window.addEventListener(type, letGo, options)
    // The scrollbar stands beside the container.
    for (const type of readerInputs) (container.parentElement ?? container).addEventListener(type, noteInput, options)
    following.set(true)
    sizes.observe(container)
    sizes.observe(column)

    attached = {
      follow,
      open() {
        openedAt = performance.now()
        clicked = null
        following.set(true)
        jump()
      },
      openAt(place) {
        openedAt = performance.now()
        // It stays in view while what stands below it finds its size.
        clicked = { control: place, at: openedAt, top: topOf(place) }
        following.set(true)
        place.scrollIntoView({ block: 'start' })
        jump()
      },
    }
    return () => {
      attached = null
      release()
      rise?.animation.cancel()
      clearTimeout(intentTimer)
      sizes.disconnect()
      listeners.abort()
    }
  }

  return {
    subscribe: following.subscribe,
    getSnapshot: following.getSnapshot,
    attach,
    follow: () => attached?.follow(),
    followOnce(messageId) {
      if (followed.has(messageId)) return
      followed.add(messageId)
      attached?.follow()
    },
    open: () => attached?.open(),
    openAt: (place) => attached?.openAt(place),
  }
}
