import type { ComponentProps, JSX } from 'react'
import type { ExtraProps } from 'streamdown/core'

/** Changes to the tree between parsing and drawing. */

export type MarkdownElement = NonNullable<ExtraProps['node']>
export type MarkdownNode = MarkdownElement['children'][number]
/** What the renderer gives to the component that draws an element. */
export type ElementProps<Tag extends keyof JSX.IntrinsicElements> = ComponentProps<Tag> & ExtraProps

export interface MarkdownParent {
  children: MarkdownNode[]
}

interface SourceNode {
  type: string
  value?: string
  children?: SourceNode[]
}

export const isElement = (node: MarkdownNode, ...tags: string[]): node is MarkdownElement =>
  node.type === 'element' && (tags.length === 0 || tags.includes(node.tagName))

const blockParents = new Set(['root', 'blockquote', 'listItem', 'footnoteDefinition'])

const hiddenHtml = /<!--.*?(?:-->|$)|<[!?][^<>]*>|<(script|style|svg)\b.*?(?:<\/\1\s*>|$)/gis
const tags = /<\/?([a-z][a-z\d]*)(?![a-z\d])([^<>]*)>/gi

/** Unlike a component, as in `<Button>`, or a placeholder such as `<your name>`. */
const isMarkup = (name: string, rest: string) =>
  !/[A-Z]/.test(name) &&
  (/=["'\w]/.test(rest) ||
    (/^(?:open)?\s*\/?$/.test(rest.trim()) && !(document.createElement(name) instanceof HTMLUnknownElement)))

const closedTags = (html: string) => new Set([...html.matchAll(/<\/([a-z][a-z\d]*)/g)].map(([, name]) => name))

/** `before` is the text in front of it, and `closed` holds the tags that end somewhere around it. */
const wordsOf = (html: string, before: string, closed: ReadonlySet<string | undefined>) =>
  html
    .replace(hiddenHtml, '')
    .replace(tags, (tag, name: string, rest: string, place: number, whole: string) => {
      // Such as `Array<object>`, which nothing ends.
      const isType =
        /[\p{L}\d]/u.test(whole[place - 1] ?? before.at(-1) ?? '') &&
        tag === `<${name}>` &&
        !/^(?:w?br|su[bp])$/.test(name) &&
        !closed.has(name)
      return isType || !isMarkup(name, rest) ? tag : ''
    })
    .split('\n')
    .map((line) => line.trim())
    .filter(Boolean)
    .join('\n')

const toLines = (text: string): SourceNode[] =>
  text.split('\n').flatMap((value, index) => [...(index > 0 ? [{ type: 'break' }] : []), { type: 'text', value }])

/**
 * An agent's HTML is never drawn, only the words between its tags. Its line breaks count too, since a table cell has no
 * other way to write one.
 */
export function skipHtml() {
  return function visit(parent: SourceNode): void {
    const html = parent.children?.map(({ type, value = '' }) => (type === 'html' ? value : '')).join('')
    const closed = closedTags(html ?? '')
    parent.children = parent.children?.flatMap((child, index, siblings) => {
      if (child.type !== 'html') {
        if (child.children) visit(child)
        return [child]
      }
      if (/^<br\s*\/?>$/i.test(child.value ?? '')) return [{ type: 'break' }]
      const before = siblings[index - 1]
      const words = wordsOf(child.value ?? '', (before?.type === 'text' && before.value) || '', closed)
      if (!words) return []
      return blockParents.has(parent.type) ? [{ type: 'paragraph', children: toLines(words) }] : toLines(words)
    })
  }
}

/** The HTML that a person writes is there to be read, such as a pasted line or `Array<string>`. */
export function quoteHtml() {
  return function visit(parent: SourceNode): void {
    parent.children = parent.children?.map((child) => {
      if (child.type !== 'html') {
        visit(child)
        return child
      }
      const text = { ...child, type: 'text' }
      return blockParents.has(parent.type) ? { type: 'paragraph', children: [text] } : text
    })
  }
}

/** People press Enter where they want a new line. */
export function keepLines() {
  return function visit(parent: SourceNode): void {
    parent.children = parent.children?.flatMap((child) => {
      visit(child)
      return child.type === 'text' ? toLines(child.value ?? '') : [child]
    })
  }
}

export function textOf(node: MarkdownNode): string {
  if (node.type === 'text') return node.value
  return isElement(node) ? node.children.map(textOf).join('') : ''
}

/** The renderer gives an address of its own to what is still to come. Scripts are left to it. */
const isOfOtherPrograms = (address: unknown): address is string =>
  typeof address === 'string' && /^(?!(?:https?|data|streamdown|javascript):)[a-z][a-z\d+.-]*:/i.test(address)

/**
 * What no page can open, such as a file on the agent's computer, goes by its name. The renderer would call it blocked,
 * and not tell where a link leads.
 */
export function nameUnopenable() {
  return function visit(parent: MarkdownParent): void {
    parent.children = parent.children.map((child) => {
      if (!isElement(child)) return child
      visit(child)
      const { href, src, alt } = child.properties
      if (isOfOtherPrograms(href)) return { ...child, tagName: 'span', properties: { title: href } }
      return isOfOtherPrograms(src) ? { type: 'text', value: String(alt || 'Image unavailable') } : child
    })
  }
}

const longestUnbrokenCell = 20
const textBlocks = ['p', 'ul', 'ol', 'blockquote', 'table', 'h1', 'h2', 'h3', 'h4', 'h5', 'h6']

/** Numbers of up to two digits fit into the space that the style sheet leaves for them. */
function widthOfNumbers({ properties, children }: MarkdownElement): string | undefined {
  const last = Number(properties.start ?? 1) + children.filter((item) => isElement(item, 'li')).length - 1
  return last > 99 ? `padding-inline-start: calc(${String(last).length}ch + 4px)` : undefined
}

/** What a quote or an item begins with, whose direction is that of the whole. With one of its own it would not count. */
const beginningOf = (element: MarkdownElement): MarkdownNode | undefined =>
  isElement(element, 'blockquote', 'li') ? element.children.find((child) => textOf(child).trim() !== '') : undefined

/**
 * Gives every block the direction of its own words and every list room for its numbers, keeps the short cells of a
 * table in one line, and tells each link its text when it holds nothing else.
 */
export function markElements() {
  const visit = (parent: MarkdownParent, beginning?: MarkdownNode) => {
    for (const child of parent.children) {
      if (!isElement(child)) continue
      if (textBlocks.includes(child.tagName) && child !== beginning) child.properties.dir ??= 'auto'
      if (child.tagName === 'a' && child.children.every(({ type }) => type === 'text')) {
        child.properties.dataText = textOf(child)
      }
      if (child.tagName === 'ol') child.properties.style = widthOfNumbers(child)
      if (child.tagName === 'td' && textOf(child).length <= longestUnbrokenCell) child.properties.dataShort = ''
      visit(child, beginningOf(child))
    }
  }
  return (tree: MarkdownParent) => visit(tree)
}
