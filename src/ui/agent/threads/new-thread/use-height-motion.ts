import { type RefObject, useLayoutEffect, useRef, useState } from 'react'
import { prefersReducedMotion } from '#ui/base/common/page-attention.ts'

/** Lets an element grow or shrink to its new height when `view` changes. Call `keepHeight` right before that. */
export function useHeightMotion(view: string): { frame: RefObject<HTMLDivElement | null>; keepHeight: () => void } {
  const frame = useRef<HTMLDivElement>(null)
  const before = useRef<number | null>(null)
  const [keepHeight] = useState(() => () => {
    before.current = frame.current?.offsetHeight ?? null
  })
  useLayoutEffect(() => {
    const element = frame.current
    const from = before.current
    before.current = null
    if (!element || from === null || prefersReducedMotion()) return
    const to = element.offsetHeight
    if (Math.abs(to - from) < 1) return
    const motion = element.animate([{ height: `${from}px` }, { height: `${to}px` }], {
      duration: 200,
      easing: 'cubic-bezier(0.25, 1, 0.5, 1)',
    })
    return () => motion.cancel()
  }, [view])
  return { frame, keepHeight }
}
