import { type ReactNode, useEffect, useRef, useState } from 'react'

/** So many rows of a long list are drawn together. */
export const blockSize = 24

export interface DrawnWhenNearProps {
  /** Of what is drawn. */
  height: number
  /** It is drawn wherever it stands. */
  isNeeded: boolean
  /** What keeps its place until then. */
  as?: 'div' | 'li'
  children: () => ReactNode
}

/** A part of a long list that is far from view is only drawn when it comes near, since there may be thousands of rows. */
export function DrawnWhenNear({ height, isNeeded, as: Place = 'div', children }: DrawnWhenNearProps) {
  const [isDrawn, setIsDrawn] = useState(isNeeded)
  if (isNeeded && !isDrawn) setIsDrawn(true)
  const place = useRef<HTMLDivElement & HTMLLIElement>(null)
  useEffect(() => {
    if (!place.current) return
    const observer = new IntersectionObserver(
      (entries) => entries.some(({ isIntersecting }) => isIntersecting) && setIsDrawn(true),
      { scrollMargin: '600px' },
    )
    observer.observe(place.current)
    return () => observer.disconnect()
  }, [isDrawn])
  return isDrawn ? children() : <Place ref={place} aria-hidden style={{ height }} />
}

/** The list in blocks, each with the place of its first row. */
export const blocksOf = <T,>(rows: readonly T[]): { readonly start: number; readonly rows: readonly T[] }[] =>
  Array.from({ length: Math.ceil(rows.length / blockSize) }, (_, index) => ({
    start: index * blockSize,
    rows: rows.slice(index * blockSize, (index + 1) * blockSize),
  }))
