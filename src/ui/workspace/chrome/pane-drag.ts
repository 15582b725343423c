import {
  clampWidth,
  collapseThreshold,
  livePaneLimits,
  navigationWidths,
  type Pane,
  paneElementIds,
  paneWidthVariable,
  widthAfterMove,
  type WidthLimits,
} from './pane-limits.ts'

export interface PaneMeasure extends WidthLimits {
  readonly width: number
}

const widthOf = (pane: Pane): number => document.getElementById(paneElementIds[pane])?.offsetWidth ?? 0

export function measurePane(pane: Pane, layout: HTMLElement): PaneMeasure {
  const opposite = pane === 'navigation' ? Math.max(widthOf('inspector'), widthOf('browser')) : widthOf('navigation')
  return { ...livePaneLimits(pane, layout.offsetWidth, opposite), width: widthOf(pane) }
}

export interface ResizeEvents {
  /** The final width of a change; null when the pane goes back to its own. */
  onResize(width: number | null): void
  onCollapsedChange?: ((collapsed: boolean) => void) | undefined
}

const smallStep = 16
const largeStep = 64

/** Changes the width of one pane. While it changes, the layout's style holds the width, and nobody renders. */
export function createPaneResizer(pane: Pane, layout: HTMLElement) {
  const variable = paneWidthVariable(pane)
  const customWidth = (): number | null => parseFloat(layout.style.getPropertyValue(variable)) || null

  function apply(width: number | null): void {
    if (width === null) layout.style.removeProperty(variable)
    else layout.style.setProperty(variable, `${width}px`)
  }

  return {
    startDrag(pointerX: number, isCollapsed: boolean, { onResize, onCollapsedChange }: ResizeEvents) {
      const limits = measurePane(pane, layout)
      const savedWidth = customWidth()
      let startX = pointerX
      let startWidth = limits.width
      let width = startWidth
      let collapsed = isCollapsed
      layout.dataset.resizing = ''

      function followCollapse(distance: number): void {
        const next = startWidth + distance < collapseThreshold
        if (next === collapsed) return
        collapsed = next
        if (next) {
          width = startWidth
          apply(savedWidth)
        } else {
          startX += distance
          startWidth = savedWidth ?? navigationWidths.standard
          width = startWidth
          apply(width)
        }
        onCollapsedChange?.(next)
      }

      return {
        move(x: number): void {
          if (onCollapsedChange) followCollapse(x - startX)
          if (collapsed) return
          const next = clampWidth(widthAfterMove(pane, startWidth, x - startX), limits)
          if (next === width) return
          width = next
          apply(width)
        },
        end(): void {
          delete layout.dataset.resizing
          if (!collapsed && width !== startWidth) onResize(width)
        },
      }
    },

    reset(isCollapsed: boolean, { onResize, onCollapsedChange }: ResizeEvents): void {
      apply(null)
      onResize(null)
      if (isCollapsed) onCollapsedChange?.(false)
    },

    /** False when the key means nothing here. */
    press(key: string, isLarge: boolean, isCollapsed: boolean, { onResize, onCollapsedChange }: ResizeEvents): boolean {
      if (isCollapsed) {
        const opens = key === 'ArrowRight' || key === 'End'
        if (opens) onCollapsedChange?.(false)
        return opens
      }
      const limits = measurePane(pane, layout)
      const width = customWidth() ?? limits.width
      if (key === 'ArrowLeft' && onCollapsedChange && width <= limits.min) {
        onCollapsedChange(true)
        return true
      }
      const step = isLarge ? largeStep : smallStep
      const wanted = {
        Home: limits.min,
        End: limits.max,
        ArrowLeft: widthAfterMove(pane, width, -step),
        ArrowRight: widthAfterMove(pane, width, step),
      }[key]
      if (wanted === undefined) return false
      const next = clampWidth(wanted, limits)
      apply(next)
      onResize(next)
      return true
    },
  }
}
