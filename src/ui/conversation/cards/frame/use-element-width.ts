import { type RefCallback, useCallback, useState } from 'react'

/** Where sizes can't be observed. */
const usualWidth = 674

/**
 * Follows how wide an element without padding is, in whole pixels. Null until it is measured, which is before anything
 * of it is seen: what depends on the width is then drawn once.
 */
export function useElementWidth(): [width: number | null, ref: RefCallback<HTMLElement>] {
  const [width, setWidth] = useState<number | null>(null)
  const ref = useCallback((element: HTMLElement | null) => {
    if (!element) return
    if (!('ResizeObserver' in globalThis)) return setWidth(usualWidth)
    const measure = () => {
      // A pane that is hidden has no width at all.
      if (element.clientWidth > 0) setWidth(element.clientWidth)
    }
    measure()
    const sizes = new ResizeObserver(measure)
    sizes.observe(element)
    return () => sizes.disconnect()
  }, [])
  return [width, ref]
}
