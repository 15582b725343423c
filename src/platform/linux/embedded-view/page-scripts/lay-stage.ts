/// <reference lib="dom" />
import type { PageStage, Rect, StageReport } from './stage-types.ts'

/**
 * Lays the picture of a web page over the rectangle that the window's page keeps empty. One element holds it all and is
 * added once, so whoever watches the page's elements hears nothing of it.
 */
export function layStage(binding: string, picturePath: string): void {
  const post = (globalThis as unknown as Record<string, (text: string) => void>)[binding]!
  const say = (message: StageReport) => post(JSON.stringify({ type: 'webPage', message }))

  const host = document.createElement('div')
  // A dialog that closes gives the focus back to the element that it found, which is this one.
  const root = host.attachShadow({ mode: 'closed', delegatesFocus: true })
  const style = new CSSStyleSheet()
  style.replaceSync(`
    :host { position: fixed; inset: 0; z-index: 1; pointer-events: none; contain: strict }
    .view { position: absolute; overflow: hidden; pointer-events: auto; contain: strict }
    .view[hidden] { display: none }
    canvas { display: block; width: 100%; height: 100% }
    .keys { position: absolute; width: 1px; height: 20px; padding: 0; border: 0; opacity: 0; resize: none; pointer-events: none }
    .picker { position: absolute; box-sizing: border-box; margin: 0; opacity: 0; pointer-events: none }
    form {
      position: absolute; inset: 24px auto auto 50%; translate: -50%; display: grid; gap: 12px;
      width: min(420px, 90%); box-sizing: border-box; padding: 16px; pointer-events: auto;
      border: 1px solid var(--color-line, GrayText); border-radius: 12px;
      background: var(--color-menu, Canvas); color: var(--color-fg, CanvasText);
      box-shadow: 0 8px 24px rgb(0 0 0 / 0.16); font: 13px/20px var(--font-sans, system-ui);
    }
    form p { margin: 0; white-space: pre-wrap; overflow-wrap: anywhere; max-height: 40vh; overflow: auto }
    form p:first-child { font-weight: 600 }
    form input {
      padding: 6px 10px; border: 1px solid var(--color-line, GrayText); border-radius: 8px;
      background: var(--color-bg, Field); color: inherit; font: inherit;
    }
    form div { display: flex; justify-content: end; gap: 8px }
    form button {
      padding: 6px 12px; border: 1px solid var(--color-line, GrayText); border-radius: 8px;
      background: var(--color-surface, ButtonFace); color: inherit; font: inherit;
    }
    form :focus-visible { outline: 2px solid var(--color-focus, Highlight); outline-offset: 1px }
  `)
  root.adoptedStyleSheets = [style]
  const view = document.createElement('div')
  view.className = 'view'
  view.hidden = true
  const canvas = document.createElement('canvas')
  const picture = canvas.getContext('2d')!
  const keys = document.createElement('textarea')
  keys.className = 'keys'
  keys.ariaLabel = 'Web page'
  keys.autocapitalize = 'off'
  keys.spellcheck = false
  view.append(canvas, keys)
  root.append(view)
  document.documentElement.append(host)

  // Two requests always wait for the next picture; the newer one wins.
  let newest = 0
  const follow = async (): Promise<never> => {
    for (;;) {
      const answer = await fetch(picturePath).catch(() => null)
      if (!answer?.ok) {
        await new Promise((resolve) => setTimeout(resolve, 200))
        continue
      }
      const number = Number(answer.headers.get('X-Number'))
      const image = await createImageBitmap(await answer.blob()).catch(() => null)
      if (!image) continue
      if (number > newest) {
        newest = number
        if (canvas.width !== image.width || canvas.height !== image.height) {
          Object.assign(canvas, { width: image.width, height: image.height })
        }
        picture.drawImage(image, 0, 0)
      }
      image.close()
    }
  }
  void follow()
  void follow()

  // The window's own choice may be another than the desktop's.
  const isDark = () => getComputedStyle(document.documentElement).colorScheme === 'dark'
  let wasDark = isDark()
  const schemes = new MutationObserver(() => {
    if (isDark() !== wasDark) say({ type: 'scheme' })
    wasDark = isDark()
  })
  schemes.observe(document.documentElement, { attributeFilter: ['style'] })

  /** Where the focus came from, for the way out. */
  let before: EventTarget | null = null
  addEventListener('focusout', (event) => event.target !== host && (before = event.target), { capture: true })

  const stage: Omit<PageStage, 'pick' | 'ask' | 'endQuestion' | 'withdrawQuestion' | 'chooseFiles'> = {
    host,
    root,
    view,
    canvas,
    keys,
    say,
    place(rect: Rect | null, radius: number) {
      view.hidden = !rect
      if (rect) {
        view.style.cssText = `left:${rect.x}px;top:${rect.y}px;width:${rect.width}px;height:${rect.height}px;border-radius:${radius}px`
      }
      return { scale: devicePixelRatio, isDark: (wasDark = isDark()) }
    },
    clear: () => picture.clearRect(0, 0, canvas.width, canvas.height),
    shape(cursor: string, title: string) {
      // A picture for it would be loaded by the window. After all pictures comes a name.
      canvas.style.cursor = /[\w-]+$/.exec(cursor)?.[0] ?? ''
      canvas.title = title
    },
    copy({ text, html }) {
      const fill = (event: ClipboardEvent) => {
        event.stopImmediatePropagation()
        event.preventDefault()
        event.clipboardData?.setData('text/plain', text)
        if (html) event.clipboardData?.setData('text/html', html)
      }
      addEventListener('copy', fill, { capture: true })
      try {
        return document.execCommand('copy')
      } finally {
        removeEventListener('copy', fill, { capture: true })
      }
    },
    takeKeys() {
      if (document.activeElement === document.body) keys.focus({ preventScroll: true })
    },
    leave(isBack: boolean) {
      const selector = 'a[href], button, input, textarea, select, [tabindex]'
      const all = [...document.querySelectorAll<HTMLElement>(selector)].filter(
        (node) => node.tabIndex >= 0 && !node.matches(':disabled') && node.checkVisibility(),
      )
      const index = all.indexOf(before as HTMLElement)
      ;(isBack ? all[index] : (all[index + 1] ?? all[0]))?.focus()
    },
  }
  globalThis.pageStage = stage as PageStage
}
