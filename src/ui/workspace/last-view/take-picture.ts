import { composerLabel } from '#ui/conversation/composer/composer-focus.ts'

/** What loads or runs something. */
const leftOut = new Set('script style link meta iframe object embed video audio template dialog'.split(' '))
const voidTags = new Set('img br hr wbr input'.split(' '))

// Without values: somebody may have written a password into a form.
const plainAttributes =
  /^(?:class|alt|dir|lang|role|type|colspan|rowspan|start|hidden|disabled|checked|placeholder|rows|data-.*|aria-.*)$/
const graphicAttributes = /^(?!on|id$|(?:xlink:)?href$|style$)/

/** Classes and the states that styles look at. Nothing that a script, a link or a form needs. */
function isKept(element: Element, { name, value }: Attr): boolean {
  if (name === 'src') return value.startsWith('data:image/') || value.startsWith('/assets/')
  return (element instanceof SVGElement ? graphicAttributes : plainAttributes).test(name)
}

const escape = (text: string) => text.replace(/[&<>"]/g, (sign) => `&#${sign.charCodeAt(0)};`)

interface Box {
  readonly top: number
  readonly left: number
  readonly right: number
  readonly bottom: number
}

const meet = (a: Box, b: Box): Box => ({
  top: Math.max(a.top, b.top),
  left: Math.max(a.left, b.left),
  right: Math.min(a.right, b.right),
  bottom: Math.min(a.bottom, b.bottom),
})
const isOutside = (box: Box, clip: Box) =>
  box.bottom <= clip.top || box.top >= clip.bottom || box.right <= clip.left || box.left >= clip.right

const isSized = ({ width, height }: DOMRect) => width > 0 || height > 0

export interface PictureDraft {
  readonly conversation: string
  /** As it would be sent. The box shows names in the place of mentions. */
  readonly text: string
}

/** Lies over the place of the message box and takes letters, before the page does. */
function fieldMarkup(field: HTMLElement, { conversation, text }: PictureDraft): string {
  const { top, left, width, height } = field.getBoundingClientRect()
  const label = escape(field.getAttribute('aria-label') ?? '')
  const style = `position:fixed;top:${top}px;left:${left}px;width:${width}px;height:${height}px;max-height:none;resize:none`
  return `<fieldset aria-label="${composerLabel}"><textarea autofocus dir="auto" autocomplete="off" spellcheck="true" class="${escape(field.className)} placeholder:text-fg-subtle" style="${style}" placeholder="${label}" aria-label="${label}" data-conversation="${escape(conversation)}">\n${escape(text)}</textarea></fieldset>`
}

/**
 * What the window shows right now, as markup without any life but for the message box. What only the service can tell
 * of has the text that `data-at-rest` names, or goes, since the page does not know it either when it begins. Of what is
 * longer than its scroller only the part in view is kept, each piece at its place.
 */
export function takePicture(root: Element, field: HTMLElement | null, draft: PictureDraft): string {
  const parts = ['<div inert aria-hidden="true" class="h-full">']

  function write(element: Element, clip: Box, placedIn: Box | null): void {
    // What stands behind the message box is its placeholder, which the new one has itself.
    if (leftOut.has(element.localName) || (field && element.previousElementSibling === field)) return
    const atRest = element.getAttribute('data-at-rest')
    if (atRest !== null) {
      if (atRest) parts.push('<span dir="auto" class="truncate text-left">', escape(atRest), '</span>')
      return
    }
    const box = element.getBoundingClientRect()
    if (isSized(box) && isOutside(box, clip)) return
    if (element === field) return void parts.push(`<div style="height:${box.height}px"></div>`)
    if (element instanceof HTMLCanvasElement) return writeCanvas(element)
    const style = getComputedStyle(element)
    if (style.display === 'none' || (!isSized(box) && style.display !== 'contents' && !element.firstElementChild))
      return

    const isClipped = style.overflowY !== 'visible'
    const inner = isClipped ? meet(clip, box) : clip
    // Its children no longer push each other to their places once some are missing.
    const isCut =
      element instanceof HTMLElement &&
      element.childElementCount > 1 &&
      !/^(?:inline|contents)$/.test(style.display) &&
      [...element.children].some((child) => {
        const its = child.getBoundingClientRect()
        return its.height > 0 && isOutside(its, inner)
      })
    const ownStyle = [element.getAttribute('style') ?? '']
    if (placedIn) {
      const place = `top:${box.top - placedIn.top}px;left:${box.left - placedIn.left}px`
      ownStyle.push(
        `position:absolute;margin:0;transform:none;box-sizing:border-box;${place};width:${box.width}px;height:${box.height}px`,
      )
    }
    if (isCut) ownStyle.push(`height:${box.height}px;box-sizing:border-box`)
    if (isCut && !placedIn && style.position === 'static') ownStyle.push('position:relative')
    // A scroller of one line keeps the place of its bar.
    if (isClipped && element.scrollHeight > element.clientHeight) ownStyle.push('overflow:hidden')

    parts.push('<', element.localName)
    for (const attribute of element.attributes) {
      if (isKept(element, attribute)) parts.push(' ', attribute.name, '="', escape(attribute.value), '"')
    }
    const styleText = ownStyle.filter(Boolean).join(';')
    if (styleText) parts.push(' style="', escape(styleText), '"')
    parts.push('>')
    if (voidTags.has(element.localName)) return

    const border = isCut
      ? { top: box.top + element.clientTop, left: box.left + element.clientLeft, right: 0, bottom: 0 }
      : null
    // What is scrolled begins above the edge.
    const isScrolled = element.scrollTop > 0 && !isCut
    if (isScrolled) parts.push(`<div style="margin-top:${-element.scrollTop}px">`)
    // Nor what stands in the box of a form.
    const children = element instanceof HTMLTextAreaElement ? [] : element.childNodes
    for (const child of children) {
      if (child instanceof Text) parts.push(escape(child.data))
      else if (child instanceof Element) write(child, inner, border)
    }
    parts.push(isScrolled ? '</div></' : '</', element.localName, '>')
  }

  function writeCanvas(canvas: HTMLCanvasElement): void {
    const style = escape(`image-rendering:pixelated;${canvas.getAttribute('style') ?? ''}`)
    parts.push(`<img alt="" class="${escape(canvas.className)}" style="${style}" src="${canvas.toDataURL()}">`)
  }

  const window = { top: 0, left: 0, right: innerWidth, bottom: innerHeight }
  for (const child of root.children) write(child, window, null)
  parts.push('</div>')
  if (field) parts.push(fieldMarkup(field, draft))
  return parts.join('')
}
