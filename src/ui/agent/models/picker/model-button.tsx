import { Badge } from '#ui/base/kit/badge.tsx'
import { Icon } from '#ui/base/kit/icon.tsx'
import { Zap } from '#ui/base/kit/icons/registry.ts'
import { PillTrigger, type PillTriggerProps } from '#ui/base/kit/pill-trigger.tsx'
import type { Speed } from '#ui/state/delivery/types.ts'
import { ModelMakerLogo } from '../maker-logo.tsx'
import { planNames } from '../providers.ts'
import { activeModel, type ModelState, triggerName, triggerTexts } from '../selection.ts'

export interface ModelButtonProps extends Omit<PillTriggerProps, 'label'> {
  model: ModelState
  speed: Speed
}

/** Says which model answers. */
export function ModelButton({ model, speed, ...props }: ModelButtonProps) {
  const active = activeModel(model)
  const { plan } = active
  const texts = triggerTexts(active, model.defaultModel)
  return (
    <PillTrigger
      tone="plain"
      aria-label={triggerName(texts, speed, plan && planNames[plan])}
      aria-haspopup="dialog"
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
      className="ms-1"
      {...props}
    />
  )
}

export function SpeedMark({ speed }: { speed: Speed }) {
  if (speed === 'fast') return <Icon icon={Zap} size="sm" label="Fast mode on" />
  if (speed === 'regular') return null
  return (
    <Badge size="sm" role="img" aria-label="Ultrafast mode on">
      <Icon icon={Zap} size="xs" />
    </Badge>
  )
}
