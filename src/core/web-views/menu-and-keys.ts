import { type MenuItem, menuSeparator, type Point } from '#platform/contract.ts'
import type { PressedKey, WebView } from '#platform/web-view-contract.ts'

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

export function opensDeveloperTools({ key, ctrlKey, shiftKey, altKey, metaKey }: PressedKey): boolean {
  return key === 'F12' || (key.toLowerCase() === 'i' && ((metaKey && altKey) || (ctrlKey && shiftKey)))
}
