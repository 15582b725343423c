import { type RefObject, useEffect, useLayoutEffect, useRef } from 'react'
import type { NodeKey } from 'lexical'
import type { DocumentSurface } from './document-surface.ts'
import { layOutRail } from './rail-layout.ts'

export interface RailItem {
  readonly id: string
  /** The nodes of the text that it belongs to. */
  readonly keys: readonly NodeKey[]
}

function setStyle(element: HTMLElement, name: string, value: string): void {
  if (element.style.getPropertyValue(name) !== value) element.style.setProperty(name, value)
}

/** Keeps the cards beside their texts, by their elements alone: nothing is rendered anew for it. */
export function useRail(
  surface: DocumentSurface | null,
  rail: RefObject<HTMLElement | null>,
  items: readonly RailItem[],
  activeId: string | null,
): void {
  const current = useRef({ items, activeId })
  const schedule = useRef(() => {})
  useLayoutEffect(() => {
    current.current = { items, activeId }
    schedule.current()
  }, [items, activeId])

  useEffect(() => {
    const root = surface?.editor.getRootElement()
    if (!surface || !root) return undefined
    let frame = 0
    let marked: HTMLElement[] = []

    function layOut(): void {
      frame = 0
      const { items: cards, activeId: active } = current.current
      const next = cards
        .filter(({ id }) => id === active)
        .flatMap(({ keys }) => keys.flatMap((key) => surface!.editor.getElementByKey(key) ?? []))
      for (const element of marked) if (!next.includes(element)) element.removeAttribute('data-active')
      for (const element of next) if (!marked.includes(element)) element.setAttribute('data-active', '')
      marked = next
      const column = rail.current
      if (!column) return
      const top = column.getBoundingClientRect().top
      const elements = new Map(
        Array.from(column.querySelectorAll<HTMLElement>('[data-card]'), (card) => [card.dataset.card!, card]),
      )
      const layout = layOutRail(
        cards.flatMap(({ id, keys }) => {
          const element = elements.get(id)
          if (!element) return []
          const anchor = keys[0] === undefined ? null : surface!.editor.getElementByKey(keys[0])
          // A card whose text is gone stays where it was.
          const last = Number.parseFloat(element.style.getPropertyValue('--card-top'))
          const place = anchor ? anchor.getBoundingClientRect().top - top : Number.isNaN(last) ? null : last
          return [{ id, wanted: place, height: element.offsetHeight }]
        }),
        active,
      )
      // Each change of a style costs, and most cards stay where they are.
      for (const [id, place] of layout.tops) setStyle(elements.get(id)!, '--card-top', `${place}px`)
      setStyle(column, '--rail-height', `${layout.height}px`)
    }

    const plan = () => {
      if (frame === 0) frame = requestAnimationFrame(layOut)
    }
    const sizes = typeof ResizeObserver === 'undefined' ? null : new ResizeObserver(plan)
    const observe = () => {
      sizes?.disconnect()
      sizes?.observe(root)
      for (const card of rail.current?.querySelectorAll('[data-card]') ?? []) sizes?.observe(card)
      plan()
    }
    schedule.current = observe
    observe()
    const stop = surface.editor.registerUpdateListener(plan)
    return () => {
      schedule.current = () => {}
      stop()
      sizes?.disconnect()
      cancelAnimationFrame(frame)
    }
  }, [surface, rail])
}
