/** How far from what is seen a card is drawn, so that it is there when the reader is. */
const margin = '800px'
/** A frame has time for several small cards, or for one large one. */
const frameBudgetMs = 8

export interface DeferredCard {
  /** Whether it can be drawn without loading anything. */
  isReady(): boolean
  load(): Promise<unknown>
  /** Draws at once. */
  draw(): void
}

const cards = new Map<Element, DeferredCard>()
let observer: IntersectionObserver | null = null
let near: Element[] = []
let frame = 0
let isOpening = false

function draw(element: Element): void {
  const card = cards.get(element)
  forget(element)
  card?.draw()
}

function forget(element: Element): void {
  cards.delete(element)
  observer?.unobserve(element)
}

/** The newest first: that is where a conversation opens. */
function drawNear(): void {
  frame = 0
  const start = performance.now()
  while (near.length > 0 && performance.now() - start < frameBudgetMs) draw(near.pop()!)
  if (near.length > 0) frame = requestAnimationFrame(drawNear)
}

async function prepare(element: Element, card: DeferredCard): Promise<void> {
  // The text that stands there says the same. The next time the card is shown, it is tried again.
  await card.load().catch((error: unknown) => console.error('A card did not load', error))
  if (!card.isReady() || !cards.has(element)) return
  near.push(element)
  if (frame === 0) frame = requestAnimationFrame(drawNear)
}

/** What the reader sees first is drawn before anything is painted, so that no text flashes in its place. */
function drawOpening(): void {
  isOpening = false
  let room = innerHeight
  for (const [element, card] of [...cards].reverse()) {
    if (room <= 0 || !card.isReady()) return
    const place = element.getBoundingClientRect()
    if (place.bottom < 0 || place.top > innerHeight || place.width === 0) return
    const parent = element.parentElement
    draw(element)
    room -= parent?.clientHeight ?? 0
  }
}

/** Draws a card when its element comes near the view. Returns what forgets it. */
export function drawNearView(element: Element, card: DeferredCard): () => void {
  observer ??= new IntersectionObserver(
    (entries) => {
      for (const { isIntersecting, target } of entries) {
        const waiting = isIntersecting ? cards.get(target) : undefined
        if (!waiting) continue
        observer?.unobserve(target)
        void prepare(target, waiting)
      }
    },
    { rootMargin: margin, scrollMargin: margin } as IntersectionObserverInit,
  )
  cards.set(element, card)
  observer.observe(element)
  if (!isOpening) {
    isOpening = true
    queueMicrotask(drawOpening)
  }
  return () => {
    forget(element)
    near = near.filter((other) => other !== element)
  }
}
