import type { ReactNode } from 'react'
import { flushSync } from 'react-dom'
import { createRoot, type Root } from 'react-dom/client'
import { afterEach } from 'vitest'
import '../../../styles.css'
import { keepEscapeOfCompositions } from '../../common/composed-text.ts'
import { dropStrayClicks } from '../../common/stray-clicks.ts'

// On a busy machine, the second click of a test comes late.
dropStrayClicks(1000)
keepEscapeOfCompositions()

const mounted: { root: Root; container: HTMLElement }[] = []

afterEach(() => {
  for (const { root, container } of mounted.splice(0)) {
    root.unmount()
    container.remove()
  }
})

/** Shows `content` with the application's styles until the test ends. */
export function render(content: ReactNode) {
  const container = document.body.appendChild(document.createElement('div'))
  const root = createRoot(container)
  mounted.push({ root, container })
  const rerender = (next: ReactNode) => flushSync(() => root.render(next))
  rerender(content)
  return { container, rerender }
}
