import { lazy, type ReactElement, Suspense, useState } from 'react'
import { Popover, PopoverPopup, PopoverTrigger } from '#ui/base/kit/popover.tsx'
import type { PickerPanelProps } from './picker-panel.tsx'

const PickerPanel = lazy(async () => ({ default: (await import('./picker-panel.tsx')).PickerPanel }))

export interface ModelPickerProps extends Omit<PickerPanelProps, 'onClose'> {
  trigger: ReactElement
  defaultOpen: boolean
}

/** The choice of a model, with the button that opens it. */
export function ModelPicker({ trigger, defaultOpen, ...props }: ModelPickerProps) {
  const [isOpen, setIsOpen] = useState(defaultOpen)
  const { plans } = props
  const prepare = () => {
    if (!plans.data && !plans.pending) void plans.controller.load()
  }
  return (
    <Popover open={isOpen} onOpenChange={setIsOpen}>
      <PopoverTrigger onPointerEnter={prepare} onFocus={prepare} render={trigger} />
      <PopoverPopup
        aria-label="Model"
        side="top"
        align="start"
        alignOffset={-177}
        sideOffset={8}
        collisionPadding={5}
        size="split"
        className="gap-0 overflow-hidden p-0"
      >
        <Suspense fallback={<div className="h-[min(26rem,var(--available-height))]" />}>
          <PickerPanel {...props} onClose={() => setIsOpen(false)} />
        </Suspense>
      </PopoverPopup>
    </Popover>
  )
}
