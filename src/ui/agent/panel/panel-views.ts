import type { ComponentType } from 'react'
import type { InspectorViewKey } from './views.ts'

/**
 * The views that the side panel has, each loaded when it is first shown. This is the only file that knows them all;
 * what is missing here has no tab, no chip and no row. A view takes no properties: it finds everything through
 * `usePanelHost`, and the panel gives it its frame.
 */
export const panelViews: { readonly [View in InspectorViewKey]?: ComponentType } = {}
