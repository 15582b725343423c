import { type ReactNode, useCallback } from 'react'
import { mergeClassNames } from '#ui/base/kit/core/merge-class-names.ts'
import { CardIcon } from '../kit/icon.tsx'

/** Keeps up with whether there is more beside what is seen. Returns what stops it. */
function followOverflow(element: HTMLElement, label: string): (() => void) | undefined {
  if (!('ResizeObserver' in globalThis)) return undefined
  const update = () => {
    const { scrollWidth, clientWidth, scrollLeft } = element
    const hasMore = scrollWidth > clientWidth + 1
    element.toggleAttribute('data-more', hasMore)
    element.toggleAttribute('data-end', scrollLeft + clientWidth >= scrollWidth - 2)
    if (hasMore) {
      element.tabIndex = 0
      element.setAttribute('role', 'region')
      element.setAttribute('aria-label', `${label}, scrolls sideways`)
    } else for (const name of ['tabindex', 'role', 'aria-label']) element.removeAttribute(name)
  }
  const sizes = new ResizeObserver(update)
  sizes.observe(element)
  // The content can grow while the block keeps its size.
  for (const child of element.children) sizes.observe(child)
  element.addEventListener('scroll', update, { passive: true })
  return () => {
    sizes.disconnect()
    element.removeEventListener('scroll', update)
  }
}

/** For what is wider than the card. `label` names the rest, as in "Scroll sideways for more columns". */
export function SidewaysScroll({
  label,
  className,
  children,
}: {
  label: string
  className?: string
  children: ReactNode
}) {
  const ref = useCallback(
    (element: HTMLElement | null) => (element ? followOverflow(element, label) : undefined),
    [label],
  )
  return (
    <>
      <div ref={ref} className={mergeClassNames('card-sideways', className)}>
        {children}
      </div>
      <p aria-hidden="true" className="card-sideways-hint">
        <CardIcon name="arrow" size={12} />
        Scroll sideways for {label}
      </p>
    </>
  )
}
