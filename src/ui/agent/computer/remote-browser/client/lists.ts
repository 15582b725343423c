import type { DevToolsCall } from '#shared/devtools/calls.ts'
import { flag, listOf, nullOr, number, recordOf, text } from '#shared/readers.ts'
import type { PageKind, PageList, RemoteBrowserClient } from './snapshot.ts'

const pageList = recordOf<PageList>(
  {
    ...{ left: number, top: number, width: number, height: number, index: number },
    options: listOf(recordOf<PageList['options'][number]>({ label: text, isDisabled: flag, group: nullOr(text) }, {})),
  },
  {},
)

/** No page may hold up the window with its own. */
const mostOptions = 5000
const longestLabel = 200

const onFocusedList = (work: string) => `(() => {
  let field = document.activeElement
  while (field?.shadowRoot?.activeElement) field = field.shadowRoot.activeElement
  if (!(field instanceof HTMLSelectElement)) return null
  ${work}
})()`

const readOpenList = onFocusedList(`
  if (!field.matches(':open')) return null
  const { left, top, width, height } = field.getBoundingClientRect()
  const options = Array.from(field.options, (option) => {
    const group = option.parentElement instanceof HTMLOptGroupElement ? option.parentElement : null
    return {
      label: option.label.slice(0, ${longestLabel}),
      isDisabled: option.disabled || !!group?.disabled,
      group: group?.label.slice(0, ${longestLabel}) ?? null,
    }
  })
  return { left, top, width, height, options, index: field.selectedIndex }`)

const choose = (index: number) =>
  onFocusedList(`
  field.selectedIndex = ${index}
  for (const type of ['input', 'change']) {
    field.dispatchEvent(new Event(type, { bubbles: true, composed: type === 'input' }))
  }`)

const escape = { key: 'Escape', code: 'Escape', windowsVirtualKeyCode: 27 }

/** The browser opens the lists of fields in windows of their own, which the picture of the page does not hold. */
export function createLists(
  call: DevToolsCall,
  sessionOf: (kind: PageKind) => string | null,
  zoomOf: (kind: PageKind) => number,
): Pick<RemoteBrowserClient, 'takeList' | 'chooseFromList'> {
  return {
    async takeList(kind) {
      const session = sessionOf(kind)
      if (session === null) return null
      const { result } = await call('Runtime.evaluate', { expression: readOpenList, returnByValue: true }, session)
      const list = pageList(result.value)
      if (!list || list.options.length > mostOptions) return null
      await call('Input.dispatchKeyEvent', { type: 'keyDown', ...escape }, session)
      await call('Input.dispatchKeyEvent', { type: 'keyUp', ...escape }, session)
      const zoom = zoomOf(kind)
      const { left, top, width, height } = list
      return { ...list, left: left * zoom, top: top * zoom, width: width * zoom, height: height * zoom }
    },
    async chooseFromList(index, kind) {
      const session = sessionOf(kind)
      if (session !== null) await call('Runtime.evaluate', { expression: choose(index), userGesture: true }, session)
    },
  }
}
