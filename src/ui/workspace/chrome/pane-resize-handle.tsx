import { type KeyboardEvent, type PointerEvent, useCallback, useRef, useState } from 'react'
import { mergeClassNames } from '#ui/base/kit/core/merge-class-names.ts'
import { createPaneResizer, measurePane, type PaneMeasure, type ResizeEvents } from './pane-drag.ts'
import { navigationWidths, type Pane, paneElementIds } from './pane-limits.ts'

export interface PaneResizeHandleProps extends ResizeEvents {
  pane: Pane
  label: string
  collapsed?: boolean
}

const isSame = (a: PaneMeasure | null, b: PaneMeasure) => a?.width === b.width && a.min === b.min && a.max === b.max

/** The divider between a pane and the conversation. It must be a child of the layout element. */
export function PaneResizeHandle({
  pane,
  label,
  collapsed = false,
  onResize,
  onCollapsedChange,
}: PaneResizeHandleProps) {
  const [measure, setMeasure] = useState<PaneMeasure | null>(null)
  const drag = useRef<{ move(x: number): void; end(): void } | null>(null)
  const events = { onResize, onCollapsedChange }

  const followSizes = useCallback(
    (handle: HTMLElement | null) => {
      const layout = handle?.parentElement
      if (!layout) return
      const read = () => {
        const next = measurePane(pane, layout)
        setMeasure((last) => (isSame(last, next) ? last : next))
      }
      const sizes = new ResizeObserver(read)
      const observe = () => {
        sizes.disconnect()
        for (const element of [layout, ...layout.children]) sizes.observe(element)
      }
      const children = new MutationObserver(observe)
      children.observe(layout, { childList: true })
      observe()
      return () => {
        sizes.disconnect()
        children.disconnect()
        drag.current?.end()
        drag.current = null
      }
    },
    [pane],
  )

  const resizerOf = (handle: HTMLElement) => createPaneResizer(pane, handle.parentElement!)

  function startDrag(event: PointerEvent<HTMLElement>) {
    if (event.button !== 0 || !document.getElementById(paneElementIds[pane])?.offsetWidth) return
    const handle = event.currentTarget
    event.preventDefault()
    handle.focus({ preventScroll: true, focusVisible: false } as FocusOptions)
    handle.setPointerCapture(event.pointerId)
    handle.dataset.dragging = ''
    drag.current = resizerOf(handle).startDrag(event.clientX, collapsed, events)
  }

  function endDrag(event: PointerEvent<HTMLElement>) {
    const ended = drag.current
    drag.current = null
    delete event.currentTarget.dataset.dragging
    ended?.end()
  }

  function pressKey(event: KeyboardEvent<HTMLElement>) {
    if (!resizerOf(event.currentTarget).press(event.key, event.shiftKey, collapsed, events)) return
    event.preventDefault()
  }

  return (
    <div
      ref={followSizes}
      role="separator"
      tabIndex={0}
      aria-label={label}
      aria-orientation="vertical"
      aria-controls={paneElementIds[pane]}
      aria-valuenow={measure?.width}
      aria-valuemin={collapsed ? navigationWidths.collapsed : measure?.min}
      aria-valuemax={measure ? Math.max(measure.max, measure.width) : undefined}
      onPointerDown={startDrag}
      onPointerMove={(event) => drag.current?.move(event.clientX)}
      onPointerUp={endDrag}
      onPointerCancel={endDrag}
      onLostPointerCapture={endDrag}
      onDoubleClick={(event) => resizerOf(event.currentTarget).reset(collapsed, events)}
      onKeyDown={pressKey}
      className={mergeClassNames(
        // It lies on the ground of the sidebar, and has to be seen there.
        'desktop-sidebar relative z-10 -ms-2 w-2 shrink-0 cursor-col-resize touch-none outline-none',
        'after:absolute after:inset-y-8 after:left-1/2 after:w-0.5 after:-translate-x-1/2 after:rounded-full after:bg-transparent after:transition-colors after:duration-hover',
        'hover:after:bg-line-strong focus-visible:after:bg-focus data-dragging:after:bg-line-control',
      )}
    />
  )
}
