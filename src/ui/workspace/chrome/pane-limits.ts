import type { CSSProperties } from 'react'
import { isFiniteNumber, isObject } from '#shared/checks.ts'
import type { PanelName } from '#ui/state/cache/rows.ts'

/** The panes around the conversation. `inspector` is the agent's side panel. */
export type Pane = PanelName

export interface WidthLimits {
  readonly min: number
  readonly max: number
}

export const paneWidthLimits: Readonly<Record<Pane, WidthLimits>> = {
  navigation: { min: 224, max: 416 },
  inspector: { min: 352, max: 768 },
  browser: { min: 384, max: 1200 },
}

export const paneElementIds: Readonly<Record<Pane, string>> = {
  navigation: 'desktop-agent-navigation',
  inspector: 'desktop-agent-side-panel',
  browser: 'desktop-agent-browser',
}

/** The sidebar begins folded there. */
export const narrowWindow = '(max-width: 1099px)'

/** Beside the sidebar there is room for one pane only: the conversation, or what stands beside it. */
export const onlyOnePane = '(max-width: 999px)'

export const panes = Object.keys(paneWidthLimits) as readonly Pane[]

export const navigationWidths = { collapsed: 88, standard: 288 } as const

/** Dragged below this, the navigation snaps to its narrow form. */
export const collapseThreshold = (navigationWidths.collapsed + paneWidthLimits.navigation.min) / 2

/** What the conversation keeps for itself, and the gaps between the panes. */
const centreReserve = 400 + 24

export const clampWidth = (width: number, { min, max }: WidthLimits): number =>
  Math.round(Math.min(max, Math.max(min, width)))

/** How wide the pane may be while a pane at the other side of the conversation has `oppositeWidth`. */
export function livePaneLimits(pane: Pane, layoutWidth: number, oppositeWidth: number): WidthLimits {
  const { min, max } = paneWidthLimits[pane]
  return { min, max: Math.max(min, Math.min(max, Math.floor(layoutWidth - oppositeWidth - centreReserve))) }
}

/** The navigation lies before its divider and grows with it; the others lie behind theirs. */
export const widthAfterMove = (pane: Pane, width: number, distance: number): number =>
  pane === 'navigation' ? width + distance : width - distance

export type PaneWidths = { readonly [Name in Pane]?: number }

/** The usable part of what was stored. */
export function normalizePaneWidths(saved: unknown): PaneWidths {
  if (!isObject(saved)) return {}
  return Object.fromEntries(
    panes.flatMap((pane) => {
      const width = saved[pane]
      return isFiniteNumber(width) ? [[pane, clampWidth(width, paneWidthLimits[pane])]] : []
    }),
  )
}

export const paneWidthVariable = (pane: Pane) => `--desktop-${pane}-custom`

export function paneWidthVariables(widths: PaneWidths): CSSProperties {
  return Object.fromEntries(
    Object.entries(widths).map(([pane, width]) => [paneWidthVariable(pane as Pane), `${width}px`]),
  )
}
