import type { Menu } from '@base-ui/react/menu'
import type { ComponentProps, FunctionComponent, ReactNode } from 'react'
import { mergeClassNames } from './merge-class-names.ts'

/** Where a popup opens. Every family of popups takes these under the same names. */
export type PopupPlacement = Pick<
  ComponentProps<typeof Menu.Positioner>,
  'side' | 'align' | 'sideOffset' | 'alignOffset' | 'collisionPadding' | 'collisionAvoidance' | 'anchor'
>

export type PopupContainer = ComponentProps<typeof Menu.Portal>['container']

/** Popups that seem to come out of their anchor move 8 px while they grow. The others have `popupMotion`. */
export const slidingPopupMotion =
  'origin-(--transform-origin) transition-[opacity,scale,translate] duration-100 ease-ui-out data-ending-style:scale-95 data-ending-style:opacity-0 data-starting-style:scale-95 data-starting-style:opacity-0 data-starting-style:data-[side=bottom]:-translate-y-2 data-starting-style:data-[side=left]:translate-x-2 data-starting-style:data-[side=right]:-translate-x-2 data-starting-style:data-[side=top]:translate-y-2 motion-reduce:transition-none'

interface PopupLayerProps extends PopupPlacement {
  parts: {
    Portal: FunctionComponent<{ className?: string; container?: PopupContainer; children?: ReactNode }>
    Positioner: FunctionComponent<PopupPlacement & { className?: string; children?: ReactNode }>
  }
  container?: PopupContainer
  keepMounted?: boolean
  className?: string
  children: ReactNode
}

/**
 * Holds the popup of one headless family above dialogs and sheets. The layer is the portal's, not the positioner's,
 * so that the invisible sheet behind a modal popup covers an open dialog too.
 */
export function PopupLayer({
  parts: { Portal, Positioner },
  container,
  keepMounted,
  className,
  children,
  ...placement
}: PopupLayerProps) {
  const kept = keepMounted ? { keepMounted } : {}
  return (
    <Portal container={container} className="absolute top-0 left-0 z-60 w-full" {...kept}>
      <Positioner className={mergeClassNames('no-drag outline-none', className)} {...placement}>
        {children}
      </Positioner>
    </Portal>
  )
}
