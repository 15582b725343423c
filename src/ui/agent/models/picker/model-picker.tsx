import { lazy, Suspense, useState } from 'react'
import { Badge } from '#ui/base/kit/badge.tsx'
import { Icon } from '#ui/base/kit/icon.tsx'
import { Zap } from '#ui/base/kit/icons/registry.ts'
import { PillTrigger } from '#ui/base/kit/pill-trigger.tsx'
import { Popover, PopoverPopup, PopoverTrigger } from '#ui/base/kit/popover.tsx'
import { ModelMakerLogo } from '../maker-logo.tsx'
import { planNames } from '../providers.ts'
import { activeModel, triggerName, triggerTexts } from '../selection.ts'
import type { PickerPanelProps } from './picker-panel.tsx'

const PickerPanel = lazy(async () => ({ default: (await import('./picker-panel.tsx')).PickerPanel }))

export type ModelPickerProps = Omit<PickerPanelProps, 'onClose'>

/** The button that says which model answers, and opens the choice. */
export function ModelPicker(props: ModelPickerProps) {
  const [isOpen, setIsOpen] = useState(false)
  const { plans, disabled, defaultModel } = props
  const active = activeModel(props)
  const { plan } = active
  const speed = plan ? 'regular' : props.speed
  const texts = triggerTexts(active, defaultModel)
  const prepare = () => {
    if (!plans.data && !plans.pending) void plans.controller.load()
  }
  return (
    <Popover
      open={isOpen}
      onOpenChange={(open) => {
        setIsOpen(open)
        if (open && !plans.pending) void plans.controller.load()
      }}
    >
      <PopoverTrigger
        render={
          <PillTrigger
            tone="plain"
            aria-label={triggerName(texts, speed, plan && planNames[plan])}
            disabled={disabled}
            leading={
              plan && (
                <>
                  <ModelMakerLogo maker={plan} size={14} />
                  <span className="shrink-0">{planNames[plan]} plan</span>
                  <span aria-hidden className="h-3 w-px shrink-0 bg-line-strong" />
                </>
              )
            }
            label={texts.label || 'Select model'}
            detail={texts.effort}
            onPointerEnter={prepare}
            onFocus={prepare}
            className="ms-1"
          />
        }
      />
      {speed === 'fast' && <Icon icon={Zap} size="sm" label="Fast mode on" />}
      {speed === 'ultrafast' && (
        <Badge size="sm" role="img" aria-label="Ultrafast mode on">
          <Icon icon={Zap} size="xs" />
        </Badge>
      )}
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
