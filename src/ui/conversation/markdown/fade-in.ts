const fadeMs = 150
/** As many as the style sheet has colours for. */
const levels = 4
/** More than a step of growing text takes: its next words come first then, and draw for all. */
const redrawMs = 60

/** Text that came to stand at the end at the same time. */
interface Arrival {
  readonly length: number
  readonly at: number
}

export interface FadeIn {
  /** Call this before the browser paints what has changed. */
  update(): void
  end(): void
}

let shared: readonly Highlight[] | null = null

const levelsOfFade = (): readonly Highlight[] =>
  (shared ??= Array.from({ length: levels }, (_, level) => {
    const highlight = new Highlight()
    CSS.highlights.set(`agent-new-words-${level}`, highlight)
    return highlight
  }))

/** Goes through the texts of an element from the end. Each call takes the ranges of so many more characters. */
function createEndReader(element: Element): (length: number) => StaticRange[] {
  const texts = document.createTreeWalker(element, NodeFilter.SHOW_TEXT)
  while (texts.lastChild());
  let node = texts.currentNode instanceof Text ? texts.currentNode : (texts.previousNode() as Text | null)
  let end = node?.length ?? 0
  return (length) => {
    const ranges: StaticRange[] = []
    for (let left = length; node && left > 0;) {
      const start = Math.max(0, end - left)
      if (end > start) {
        ranges.push(new StaticRange({ startContainer: node, startOffset: start, endContainer: node, endOffset: end }))
        left -= end - start
        end = start
      }
      if (end > 0) break
      node = texts.previousNode() as Text | null
      end = node?.length ?? 0
    }
    return ranges
  }
}

/**
 * Lets the words that come to the end of a text fade in. Highlights change no element: with one for each word, and an
 * animation in each, the browser would keep hundreds of layers.
 */
export function createFadeIn(element: Element): FadeIn {
  let arrivals: Arrival[] = []
  let shown: { highlight: Highlight; range: StaticRange }[] = []
  let timer: ReturnType<typeof setTimeout> | undefined
  const measureEnd = () => ({
    blocks: element.childElementCount,
    // What is drawn counts, not what was written: the address of a link takes no room.
    length: element.lastElementChild?.textContent.length ?? 0,
  })
  let end = measureEnd()

  const clear = () => {
    clearTimeout(timer)
    for (const { highlight, range } of shown) highlight.delete(range)
    shown = []
  }
  const draw = () => {
    clear()
    const now = performance.now()
    arrivals = arrivals.filter(({ at }) => now - at < fadeMs)
    if (arrivals.length === 0) return
    const lengths = Array.from({ length: levels }, () => 0)
    for (const { length, at } of arrivals) lengths[Math.floor(((now - at) / fadeMs) * levels)]! += length
    const takeFromEnd = createEndReader(element)
    // The newest words stand last. Each range has its price, so those of one level share it.
    for (const [level, length] of lengths.entries()) {
      const highlight = levelsOfFade()[level]!
      for (const range of takeFromEnd(length)) {
        highlight.add(range)
        shown.push({ highlight, range })
      }
    }
    timer = setTimeout(draw, redrawMs)
  }
  return {
    update() {
      const { blocks, length } = end
      end = measureEnd()
      const added = end.blocks === blocks ? end.length - length : end.length
      if (added > 0) arrivals.push({ length: added, at: performance.now() })
      draw()
    },
    end: clear,
  }
}
