import { type MenuItem, menuSeparator, type Point } from '#platform/contract.ts'
import type { WebView } from '#platform/web-view-contract.ts'
import { type KeyPress, shortcutLetter } from '#shared/page-stream/keys.ts'

/** The menu of a place in a page. */
export function pageMenu(
  view: WebView,
  point: Point,
  linkItems: readonly MenuItem[],
): (MenuItem | typeof menuSeparator)[] {
  return [
    ...linkItems,
    ...(linkItems.length > 0 ? ([menuSeparator] as const) : []),
    { label: 'Cut', run: () => view.edit('cut') },
    { label: 'Copy', run: () => view.edit('copy') },
    { label: 'Paste', run: () => view.edit('paste') },
    { label: 'Select All', run: () => view.edit('selectAll') },
    menuSeparator,
    { label: 'Inspect Element', run: () => view.inspect(point) },
    { label: 'Developer Tools', run: () => view.toggleDeveloperTools() },
  ]
}

export function opensDeveloperTools(press: KeyPress): boolean {
  const { key, ctrlKey, shiftKey, altKey, metaKey } = press
  return key === 'F12' || (shortcutLetter(press) === 'I' && ((metaKey && altKey) || (ctrlKey && shiftKey)))
}
