import { Tooltip } from '@base-ui/react/tooltip'

/**
 * Within one provider, moving from trigger to trigger shows the next tooltip at once. It stands around the whole page,
 * while the tooltips themselves come later.
 */
export const TooltipProvider = Tooltip.Provider
