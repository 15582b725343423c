/// <reference lib="dom" />
import type { ControlFacts, PageTools } from './page-tools.ts'

export interface ControlTarget extends ControlFacts {
  /** Its centre, in pixels of the viewport. */
  readonly x: number
  readonly y: number
  readonly covered: boolean
}

/** Finds a control that was handed out by the last read, and brings it into view. */
export function findControl(tools: PageTools, place: number, takeFocus: boolean): ControlTarget | { missing: true } {
  const { world, member, isEditable } = tools
  const element = world.refs[place - 1] as HTMLElement | undefined
  if (!element?.isConnected) return { missing: true }
  element.scrollIntoView({ block: 'center', inline: 'center', behavior: 'instant' })
  if (takeFocus) {
    element.focus()
    if (element instanceof HTMLInputElement || element instanceof HTMLTextAreaElement) element.select()
    else if (isEditable(element)) getSelection()?.selectAllChildren(element)
  }
  // A link over two lines has several boxes, and nothing at the centre of them all.
  const boxes = [...element.getClientRects()].toSorted((a, b) => b.width * b.height - a.width * a.height)
  const { left, top, width, height } = boxes[0] ?? element.getBoundingClientRect()
  const x = left + width / 2
  const y = top + height / 2

  /** What a click there would meet, inside components too. Text that one places counts as its host's, so look below it. */
  function hitAt(): Element | null {
    let hit = member(document, 'elementFromPoint').call(document, x, y) as Element | null
    for (;;) {
      const host = hit
      const inner =
        host &&
        member(host, 'shadowRoot')
          ?.elementsFromPoint(x, y)
          .find((one) => !one.contains(host))
      if (!inner) return hit
      hit = inner
    }
  }
  /** As it is shown, not as it is written: what a component places is inside of it. */
  const parentOf = (node: Node): Node | null =>
    (node instanceof Element && node.assignedSlot) ||
    (node instanceof ShadowRoot ? node.host : member(node, 'parentNode'))

  let isHit = false
  for (let node: Node | null = hitAt(); node && !isHit; node = parentOf(node)) {
    isHit = node === element || (node instanceof HTMLLabelElement && node.control === element)
  }
  world.found = element
  world.pressed = []
  return { ...tools.factsOf(element), x, y, covered: !isHit }
}

/** False when something has moved between the pointer and the control. A page that came meanwhile got no whole click. */
export const isPressHeard = ({ world: { found, pressed = [] } }: PageTools): boolean =>
  !found || pressed.some((node) => node === found || (node instanceof HTMLLabelElement && node.control === found))
