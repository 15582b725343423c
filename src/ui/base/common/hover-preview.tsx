import type { ReactElement, ReactNode } from 'react'
import { TooltipPopup, TooltipRoot, TooltipTrigger } from '../kit/tooltip.tsx'

export interface HoverPreviewProps {
  content: ReactNode
  /** The trigger. It must accept an element reference and properties. */
  children: ReactElement
  side?: 'left' | 'right' | 'top' | 'bottom'
  align?: 'start' | 'center' | 'end'
  /** How long the pointer rests before the card opens, in ms. */
  delay?: number
}

/** A card with more about the thing under the pointer. */
export function HoverPreview({ content, children, side = 'left', align = 'start', delay = 600 }: HoverPreviewProps) {
  return (
    <TooltipRoot disableHoverablePopup>
      <TooltipTrigger delay={delay} closeDelay={0} render={children} />
      <TooltipPopup
        side={side}
        align={align}
        sideOffset={8}
        collisionPadding={8}
        className="block w-72 max-w-(--available-width) rounded-popup border-0 bg-menu p-3 text-ui-compact font-normal shadow-menu"
      >
        {content}
      </TooltipPopup>
    </TooltipRoot>
  )
}
