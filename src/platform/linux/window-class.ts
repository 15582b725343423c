/**
 * The desktop finds the menu entry of a window by this name. On Wayland the browser makes it out of the address that the
 * window begins with, so that address carries a word of ours, and on X11 the window is given the same name.
 */
export function windowNaming(title: string): { readonly startType: string; readonly windowClass: string } {
  const word = title.toLowerCase().replace(/[^a-z]+/g, '-')
  return { startType: `text/html;app=${word}?`, windowClass: `chrome-_text_html;app=${word}-Default` }
}
