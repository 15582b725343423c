import { isObject, type JsonObject } from '#shared/checks.ts'

/** The kinds of entries of a recording: content loaded, load, full snapshot and meta. */
const entryTypes: ReadonlySet<unknown> = new Set([0, 1, 2, 4])
const incremental = 3
/**
 * What may change between two snapshots: elements, the pointer, presses, scrolling, the size, fields, touches, style
 * rules, fonts, drags, single styles, the selection and adopted style sheets.
 */
const changeSources: ReadonlySet<unknown> = new Set([0, 1, 2, 3, 4, 5, 6, 8, 10, 12, 13, 14, 15])

/** Attributes that say how an element looks, never what it holds. */
export const replayAttributeAllowList: ReadonlySet<string> = new Set(
  `class id style _cssText role dir hidden disabled open type width height
  rr_width rr_height rr_left rr_top rr_position rr_display rr_scrollLeft rr_scrollTop
  aria-busy aria-checked aria-current aria-disabled aria-expanded aria-hidden aria-pressed aria-selected
  data-state data-slot data-variant data-size data-side data-align data-orientation data-disabled data-highlighted
  data-checked data-selected data-open data-closed data-starting-style data-ending-style data-scheme data-material
  data-translucent data-platform data-window-drag data-browser-expanded data-navigation-animating
  data-navigation-collapsed data-panel data-panel-resizing data-workspace-open data-closing data-swap`.split(/\s+/),
)

/** What an attribute says about its element's look stays; of anything else only the length. */
export const maskReplayAttribute = (name: string, value: string): string =>
  replayAttributeAllowList.has(name) ? value : '*'.repeat(value.length)

const maskText = (text: string) => text.replaceAll(/\S/g, '*')

const reference = /url\(\s*(?:"(?:[^"\\]|\\.)*"|'(?:[^'\\]|\\.)*'|(?:[^)\\]|\\.)*)\s*\)/gis
const importRule = /@import\s+(?:"[^"]*"|'[^']*')[^;]*;?/gi
const address = /\b[a-z][a-z\d+.-]*:\/\/[^\s"'()]*/gi

/** Style texts may load pictures and fonts. Their addresses would tell what the person looks at. */
export const withoutAddresses = (text: string): string =>
  text.replaceAll(reference, 'url()').replaceAll(importRule, '').replaceAll(address, '')

function cleanAttributes(attributes: JsonObject): JsonObject {
  return Object.fromEntries(
    Object.entries(attributes).map(([name, value]) => {
      if (replayAttributeAllowList.has(name)) return [name, clean(value)]
      return [name, typeof value === 'string' ? maskReplayAttribute(name, value) : value]
    }),
  )
}

/** What was typed or written is masked, wherever it stands; what is left of the texts loses its addresses. */
function clean(value: unknown): unknown {
  if (typeof value === 'string') return withoutAddresses(value)
  if (Array.isArray(value)) return value.map(clean)
  if (!isObject(value)) return value
  return Object.fromEntries(
    Object.entries(value).map(([name, member]) => {
      if (name === 'attributes' && isObject(member)) return [name, cleanAttributes(member)]
      if (name === 'textContent' && typeof member === 'string')
        return [name, value.isStyle === true ? withoutAddresses(member) : maskText(member)]
      if (name === 'text' && typeof member === 'string') return [name, maskText(member)]
      if (name === 'texts' && Array.isArray(member)) return [name, member.map(maskChangedText)]
      return [name, clean(member)]
    }),
  )
}

const maskChangedText = (change: unknown): unknown =>
  isObject(change) && typeof change.value === 'string' ? { ...change, value: maskText(change.value) } : clean(change)

function isKept(entry: unknown): entry is JsonObject {
  if (!isObject(entry)) return false
  if (entry.type !== incremental) return entryTypes.has(entry.type)
  return isObject(entry.data) && changeSources.has(entry.data.source)
}

/** The entries of a recording that may leave, without any text or address. */
export function cleanRecording(entries: unknown, pageAddress: string): unknown[] {
  if (!Array.isArray(entries)) return []
  return entries.filter(isKept).map((entry) => {
    const { data } = entry
    const isMeta = isObject(data) && 'href' in data
    return {
      ...(clean(entry) as JsonObject),
      ...(isMeta && { data: { ...(clean(data) as JsonObject), href: pageAddress } }),
    }
  })
}
