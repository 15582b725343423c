import { type CSSProperties, type ReactNode, useCallback } from 'react'

const widest = 900
const sideMargin = 24

/** Tells an element how wide the conversation is around it, and how far to the left it begins. */
function followConversationWidth(element: HTMLElement): (() => void) | undefined {
  const view = element.closest('[data-slot=scroll-area-viewport]')
  const column = element.parentElement
  if (!view || !column) return undefined
  const update = () => {
    const width = Math.max(column.clientWidth, Math.min(widest, view.clientWidth - 2 * sideMargin))
    const start = (view.clientWidth - width) / 2
    const offset = start - (column.getBoundingClientRect().left - view.getBoundingClientRect().left)
    element.style.setProperty('--agents-transcript-card-width', `${width}px`)
    element.style.setProperty('--agents-transcript-card-offset', `${Math.min(0, offset)}px`)
  }
  update()
  const sizes = new ResizeObserver(update)
  sizes.observe(view)
  return () => sizes.disconnect()
}

const style: CSSProperties = {
  width: 'var(--agents-transcript-card-width, 100%)',
  marginInlineStart: 'var(--agents-transcript-card-offset, 0)',
}

/** For tables that need more room than text. */
export function WideCard({ children }: { children: ReactNode }) {
  const ref = useCallback((element: HTMLElement | null) => (element ? followConversationWidth(element) : undefined), [])
  return (
    <div ref={ref} style={style}>
      {children}
    </div>
  )
}
