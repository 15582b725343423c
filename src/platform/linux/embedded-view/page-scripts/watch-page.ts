/// <reference lib="dom" />
import type { Choice, PickerRequest } from './stage-types.ts'

interface At {
  readonly x: number
  readonly y: number
}

export type PageReport =
  | { readonly type: 'shape'; readonly cursor: string; readonly title: string }
  | ({ readonly type: 'picker'; readonly at: At } & PickerRequest)
  | { readonly type: 'menu'; readonly link: string | null }
  | { readonly type: 'copied' | 'title' | 'print' }
  | { readonly type: 'leave'; readonly isBack: boolean }

declare global {
  var pickInPage: ((choice: Choice) => void) | undefined
}

/** Runs in every frame of a web page, in a world that the page cannot see. It tells what a picture cannot show. */
export function watchPage(binding: string): void {
  const post = (globalThis as unknown as Record<string, (text: string) => void>)[binding]!
  /** In letters. The window would stand still while it makes a list of a hundred thousand entries. */
  const longestReport = 1_000_000
  const say = (message: PageReport) => {
    const report = JSON.stringify(message)
    if (report.length <= longestReport) post(report)
  }
  const at = { x: 0, y: 0 }
  let picked: HTMLSelectElement | HTMLInputElement | null = null
  let lastShape = ''
  /** What the person did. A page can make up events too, and would reach the window and its clipboard with them. */
  const onReal = <Type extends keyof WindowEventMap>(
    type: Type,
    listener: (event: WindowEventMap[Type]) => void,
    options?: AddEventListenerOptions,
  ) => addEventListener(type, (event) => event.isTrusted && listener(event), options)

  const isTextField = (node: Element) =>
    (node instanceof HTMLElement && node.isContentEditable) ||
    node instanceof HTMLTextAreaElement ||
    (node instanceof HTMLInputElement && /^(text|search|url|tel|email|password|number)$/.test(node.type))
  const isOverText = () => {
    const node = document.caretPositionFromPoint(at.x, at.y)?.offsetNode
    if (node?.nodeType !== Node.TEXT_NODE) return false
    const range = document.createRange()
    range.selectNodeContents(node)
    return [...range.getClientRects()].some(
      ({ left, right, top, bottom }) => at.x >= left && at.x <= right && at.y >= top && at.y <= bottom,
    )
  }
  const cursorOver = (target: Element) => {
    const { cursor } = getComputedStyle(target)
    if (cursor !== 'auto') return cursor
    if (target.closest('a[href]')) return 'pointer'
    return isTextField(target) || isOverText() ? 'text' : 'default'
  }
  onReal(
    'mousemove',
    (event) => {
      Object.assign(at, { x: event.clientX, y: event.clientY })
      const [target] = event.composedPath()
      if (!(target instanceof Element)) return
      const cursor = cursorOver(target)
      const title = target.closest<HTMLElement>('[title]')?.title ?? ''
      if (lastShape === cursor + title) return
      lastShape = cursor + title
      say({ type: 'shape', cursor, title })
    },
    { capture: true, passive: true },
  )

  // Lists and calendars open in windows that no picture holds: the window opens its own at the same place.
  const pickers = ['date', 'time', 'datetime-local', 'month', 'week', 'color']
  const pickerOf = (event: Event) => {
    const field = event
      .composedPath()
      .find((node) => node instanceof HTMLSelectElement || node instanceof HTMLInputElement)
    if (!field || field.disabled || event.defaultPrevented) return null
    if (field instanceof HTMLSelectElement) return field.multiple || field.size > 1 ? null : field
    return pickers.includes(field.type) && !field.readOnly ? field : null
  }
  const openPicker = (event: Event, field: HTMLSelectElement | HTMLInputElement) => {
    event.preventDefault()
    field.focus()
    picked = field
    const { x, y, width, height } = field.getBoundingClientRect()
    const isList = field instanceof HTMLSelectElement
    const options = [...(isList ? field.options : [])].map((option) => {
      const group = option.parentElement instanceof HTMLOptGroupElement ? option.parentElement : null
      return { label: option.label, isDisabled: option.disabled || !!group?.disabled, group: group?.label ?? null }
    })
    const { min, max, step } = isList ? { min: '', max: '', step: '' } : field
    say({
      type: 'picker',
      kind: isList ? 'select' : field.type,
      at,
      rect: { x, y, width, height },
      value: field.value,
      ...{ min, max, step },
      options,
      index: isList ? field.selectedIndex : -1,
      isRtl: getComputedStyle(field).direction === 'rtl',
    })
  }
  onReal('mousedown', (event) => {
    const field = event.button === 0 && pickerOf(event)
    if (field instanceof HTMLSelectElement) openPicker(event, field)
  })
  onReal('click', (event) => {
    const field = pickerOf(event)
    if (!field || field instanceof HTMLSelectElement) return
    // But for the button at their end these fields are text.
    const { left, right } = field.getBoundingClientRect()
    const isRtl = getComputedStyle(field).direction === 'rtl'
    const isAtEnd = isRtl ? event.clientX < left + 28 : event.clientX > right - 28
    if (field.type === 'color' || isAtEnd) openPicker(event, field)
  })
  onReal('keydown', (event) => {
    const opens = event.key === ' ' || event.key === 'F4' || (event.altKey && /^Arrow(Up|Down)$/.test(event.key))
    const field = opens && pickerOf(event)
    if (field) openPicker(event, field)
  })
  globalThis.pickInPage = (choice) => {
    if (!picked?.isConnected) return
    if ('value' in choice) picked.value = choice.value
    else if (picked instanceof HTMLSelectElement) picked.selectedIndex = choice.index
    for (const type of ['input', 'change']) {
      picked.dispatchEvent(new Event(type, { bubbles: true, composed: type === 'input' }))
    }
  }

  onReal('contextmenu', (event) => {
    if (event.defaultPrevented) return
    event.preventDefault()
    const link = event.composedPath().find((node) => node instanceof HTMLAnchorElement && node.href !== '')
    say({ type: 'menu', link: (link as HTMLAnchorElement | undefined)?.href ?? null })
  })
  for (const type of ['copy', 'cut'] as const) onReal(type, () => setTimeout(() => say({ type: 'copied' })))
  onReal('beforeprint', () => say({ type: 'print' }))

  // Without a window of its own nothing else ends it.
  onReal(
    'keydown',
    (event) => {
      if (event.key === 'Escape' && document.fullscreenElement) void document.exitFullscreen()
    },
    { capture: true },
  )

  if (window !== top) return
  let title = ''
  const reportTitle = () => {
    if (document.title !== title) say({ type: 'title' })
    title = document.title
  }
  onReal('DOMContentLoaded', () => {
    reportTitle()
    new MutationObserver(reportTitle).observe(document.head, { childList: true, characterData: true, subtree: true })
  })

  // Tab past the last field leaves the page.
  onReal('keydown', (event) => {
    if (event.key !== 'Tab' || event.defaultPrevented) return
    const before = document.activeElement
    requestAnimationFrame(() => {
      const now = document.activeElement
      if ((now === document.body || now === null) && before !== null) say({ type: 'leave', isBack: event.shiftKey })
    })
  })
}
