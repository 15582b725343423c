/// <reference lib="dom" />

/** Draws a menu over the page and gives the index of the chosen item, or -1. Null is a line. */
export function showMenu(labels: readonly (string | null)[], x: number, y: number): Promise<number> {
  const host = document.createElement('div')
  const root = host.attachShadow({ mode: 'closed' })
  const style = new CSSStyleSheet()
  style.replaceSync(`
    [role='menu'] {
      position: fixed; inset: auto; margin: 0; padding: 4px; min-width: 160px;
      border: 1px solid var(--color-line, GrayText); border-radius: 8px;
      background: var(--color-menu, Canvas); color: var(--color-fg, CanvasText);
      box-shadow: 0 8px 24px rgb(0 0 0 / 0.16);
      font: 13px/20px var(--font-sans, system-ui);
    }
    button {
      display: block; width: 100%; padding: 4px 8px; border: 0; border-radius: 5px;
      background: none; color: inherit; font: inherit; text-align: start; white-space: nowrap;
    }
    hr { margin: 4px 8px; border: 0; border-top: 1px solid var(--color-line, GrayText) }
    button:focus { outline: none; background: var(--color-surface-hover, color-mix(in srgb, currentColor 12%, transparent)) }
  `)
  root.adoptedStyleSheets = [style]

  const menu = document.createElement('div')
  menu.role = 'menu'
  menu.popover = 'auto'
  const buttons: HTMLButtonElement[] = []
  const places: number[] = []
  labels.forEach((label, place) => {
    if (label === null) return menu.append(document.createElement('hr'))
    const button = document.createElement('button')
    button.role = 'menuitem'
    button.textContent = label
    buttons.push(button)
    places.push(place)
    menu.append(button)
  })
  root.append(menu)
  document.documentElement.append(host)

  // For the page, the focus stays where it is, as with a menu of the desktop: a field that loses it may close.
  const focused = document.activeElement
  const selection = getSelection()
  const range = selection?.rangeCount ? selection.getRangeAt(0).cloneRange() : null
  const focusEvents = ['focus', 'blur', 'focusin', 'focusout'] as const
  const keepToMenu = (event: Event) => event.target !== window && event.stopImmediatePropagation()
  const isolateFocus = () => focusEvents.forEach((type) => addEventListener(type, keepToMenu, { capture: true }))
  const giveBack = () => {
    if (root.activeElement && focused instanceof HTMLElement) focused.focus({ preventScroll: true })
    const isEditor = focused instanceof HTMLElement && focused.isContentEditable
    if (range && isEditor && focused.contains(range.commonAncestorContainer)) {
      selection!.removeAllRanges()
      selection!.addRange(range)
    }
    for (const type of focusEvents) removeEventListener(type, keepToMenu, { capture: true })
  }
  const closeOutside = (event: Event) => event.composedPath().includes(host) || menu.hidePopover()

  return new Promise((resolve) => {
    let chosen = -1
    const choose = (index: number) => {
      chosen = places[index]!
      menu.hidePopover()
    }
    buttons.forEach((button, index) => {
      button.addEventListener('click', () => choose(index))
      button.addEventListener('pointermove', () => button.focus())
    })
    menu.addEventListener('keydown', (event) => {
      const current = buttons.indexOf(root.activeElement as HTMLButtonElement)
      const step = event.key === 'ArrowDown' ? 1 : event.key === 'ArrowUp' ? -1 : 0
      if (step !== 0) buttons.at((current + step + buttons.length) % buttons.length)?.focus()
      if (event.key === 'Tab') menu.hidePopover()
      if (step !== 0 || event.key === 'Tab') event.preventDefault()
      event.stopPropagation()
    })
    menu.addEventListener('beforetoggle', (event) => {
      if (event.newState === 'open') return isolateFocus()
      removeEventListener('pointerdown', closeOutside, { capture: true })
      giveBack()
    })
    menu.addEventListener('toggle', (event) => {
      if (event.newState !== 'closed') return
      host.remove()
      resolve(chosen)
    })
    // Before the press moves the focus.
    addEventListener('pointerdown', closeOutside, { capture: true })
    menu.showPopover()
    const { width, height } = menu.getBoundingClientRect()
    menu.style.left = `${Math.max(4, Math.min(x, innerWidth - width - 4))}px`
    menu.style.top = `${Math.max(4, Math.min(y, innerHeight - height - 4))}px`
    buttons[0]?.focus()
  })
}
