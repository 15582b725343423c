import type { ReactNode } from 'react'
import { Popover, PopoverPopup } from '#ui/base/kit/popover.tsx'

/** How the activity stands beside its button. */
export interface ActivityFrameProps {
  open: boolean
  /** It stands beside the conversation, and only its button closes it. */
  pinned: boolean
  /** The person asked for it just now. */
  takesFocus: boolean
  trigger: HTMLElement | null
  onClose: () => void
}

export function ActivityFrame({
  open,
  pinned,
  takesFocus,
  trigger,
  onClose,
  children,
}: ActivityFrameProps & { children: ReactNode }) {
  return (
    <Popover
      open={open}
      onOpenChange={(_, details) => {
        const isOwnButton = trigger?.contains(details.event.target as Node | null) ?? false
        if (!pinned && !isOwnButton) return onClose()
        details.cancel()
        details.allowPropagation()
      }}
    >
      <PopoverPopup
        aria-label="Agent activity"
        anchor={trigger}
        // In the conversation, so that dialogs and other screens cover it.
        container={trigger?.closest<HTMLElement>('[data-conversation]') ?? null}
        align="end"
        sideOffset={8}
        size="auto"
        initialFocus={takesFocus}
        className="max-h-(--available-height) w-68 gap-0 overflow-y-auto overscroll-contain rounded-xl bg-raised p-0 text-ui-compact shadow-edge"
      >
        {children}
      </PopoverPopup>
    </Popover>
  )
}
