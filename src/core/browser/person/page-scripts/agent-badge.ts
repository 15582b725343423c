/// <reference lib="dom" />
import type { PageTools } from './page-tools.ts'

/** Says on the page which agent uses it, and lets the person stop that. Stays in reach whatever the page does. */
export function showBadge(tools: PageTools, agentName: string): void {
  if (self !== top) return
  const { world, member, all } = tools
  const name = 'quillmar-agent-badge'
  /** Marks one whose time is over, also for the script that still keeps it in place. */
  const over = 'data-over'
  if (world.badge && !world.badge.hasAttribute(over)) return world.showName?.(agentName)

  const styles = new CSSStyleSheet()
  styles.replaceSync(`
    div { display: flex; align-items: center; gap: 8px; max-width: min(420px, calc(100vw - 24px));
      box-sizing: border-box; padding: 6px 6px 6px 14px; border-radius: 999px; background: #1c1c1e; color: #fff;
      font: 500 13px/20px system-ui, sans-serif; box-shadow: 0 2px 12px rgb(0 0 0 / 35%), 0 0 0 1px rgb(255 255 255 / 20%) }
    i { flex: none; width: 8px; height: 8px; border-radius: 50%; background: #4ade80; animation: pulse 1.6s ease-in-out infinite }
    span { overflow: hidden; text-overflow: ellipsis; white-space: nowrap }
    button { flex: none; margin: 0; padding: 3px 12px; border: 0; border-radius: 999px; background: #fff; color: #1c1c1e;
      font: inherit; cursor: pointer }
    button:focus-visible { outline: 2px solid #4ade80; outline-offset: 2px }
    @keyframes pulse { 50% { opacity: 35% } }
    @media (prefers-reduced-motion: reduce) { i { animation: none } }`)

  const badge = document.createElement(name)
  const place = { all: 'initial', position: 'fixed', right: '12px', bottom: '12px', 'z-index': '2147483647' }
  for (const [property, value] of Object.entries({ ...place, display: 'block', direction: 'ltr' })) {
    badge.style.setProperty(property, value, 'important')
  }
  const root = badge.attachShadow({ mode: 'closed' })
  root.adoptedStyleSheets = [styles]
  const [pill, dot, label, stop] = (['div', 'i', 'span', 'button'] as const).map((tag) => document.createElement(tag))
  pill!.setAttribute('role', 'status')
  stop!.textContent = 'Stop'
  function end(): void {
    badge.setAttribute(over, '')
    badge.remove()
    ;(globalThis as unknown as { quillmarStop(text: string): void }).quillmarStop('stop')
  }
  pill!.append(dot!, label!, stop!)
  root.append(pill!)
  world.badge = badge
  world.showName = (text) => void (label!.textContent = `${text} is using this tab`)
  world.showName(agentName)

  /** An open dialog makes dead whatever is not in it. */
  function dialogAbove(): Element | null {
    const { left, top: above, width, height } = badge.getBoundingClientRect()
    let hit = member(document, 'elementFromPoint').call(document, left + width / 2, above + height / 2) as Node | null
    if (hit === badge) return badge.parentElement
    for (; hit; hit = hit instanceof ShadowRoot ? hit.host : member(hit, 'parentNode')) {
      const inner =
        hit instanceof Element && (member(hit, 'shadowRoot')?.querySelector('dialog:modal') as Element | null)
      if (inner) return inner
      if (hit instanceof HTMLDialogElement && hit.matches(':modal')) return hit
    }
    return all(document, 'dialog:modal').at(-1) ?? null
  }

  function keepInReach(): void {
    if (badge.hasAttribute(over)) return
    // A page that writes itself anew takes all listeners away.
    stop!.addEventListener('click', end)
    const page = member(document, 'documentElement') as HTMLElement | null
    if (page) {
      if (!badge.isConnected) page.append(badge)
      const parent = dialogAbove() ?? page
      if (badge.parentNode !== parent) parent.append(badge)
    }
    setTimeout(keepInReach, page ? 500 : 50)
  }
  keepInReach()
}

export function removeBadge(): void {
  const { badge } = (globalThis as unknown as { __quillmar?: { badge?: HTMLElement } }).__quillmar ?? {}
  badge?.setAttribute('data-over', '')
  badge?.remove()
}
