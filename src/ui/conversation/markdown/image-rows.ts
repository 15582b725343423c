import { isElement, type MarkdownElement, type MarkdownNode, type MarkdownParent, textOf } from './markdown-tree.ts'

const longestCaption = 60

const isBlankText = (node: MarkdownNode) => node.type === 'text' && node.value.trim() === ''
const isImage = (node: MarkdownNode) => isElement(node, 'img')

interface ImageParagraph {
  /** A caption of several images, which stands above them. */
  readonly lead: MarkdownElement | null
  readonly items: readonly MarkdownNode[]
}

function readImageParagraph(node: MarkdownNode): ImageParagraph | null {
  if (!isElement(node, 'p')) return null
  const first = node.children.findIndex(isImage)
  if (first === -1) return null
  const rest = node.children.slice(first)
  if (!rest.every((child) => isImage(child) || isElement(child, 'br') || isBlankText(child))) return null
  const images = rest.filter(isImage)
  const before = node.children.slice(0, first).filter((child) => !isElement(child, 'br'))
  if (before.every(isBlankText)) return { lead: null, items: images }
  const isCaption =
    before.every((child) => child.type === 'text' || isElement(child, 'strong', 'em', 'code')) &&
    before.map(textOf).join('').trim().length <= longestCaption
  if (!isCaption) return null
  if (images.length === 1) return { lead: null, items: [node] }
  return { lead: { ...node, children: node.children.slice(0, first) }, items: images }
}

/** Sets images that follow each other side by side. */
function arrange(children: readonly MarkdownNode[]): MarkdownNode[] {
  const arranged: MarkdownNode[] = []
  let items: MarkdownNode[] = []
  let originals: MarkdownNode[] = []

  const endRow = () => {
    if (items.length > 1) {
      const properties = { className: ['agent-image-row'], role: 'group', ariaLabel: 'Images', tabIndex: 0 }
      arranged.push({ type: 'element', tagName: 'div', properties, children: items })
    } else arranged.push(...originals)
    items = []
    originals = []
  }

  for (const child of children) {
    const paragraph = readImageParagraph(child)
    if (paragraph) {
      if (paragraph.lead) {
        endRow()
        arranged.push(paragraph.lead)
      }
      items.push(...paragraph.items)
      originals.push(child)
    } else if (items.length > 0 && isBlankText(child)) originals.push(child)
    else {
      endRow()
      if (isElement(child)) child.children = arrange(child.children)
      arranged.push(child)
    }
  }
  endRow()
  return arranged
}

export function arrangeImageRows() {
  return (tree: MarkdownParent) => {
    tree.children = arrange(tree.children)
  }
}
