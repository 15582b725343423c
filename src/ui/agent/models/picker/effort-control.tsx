import { IconButton } from '#ui/base/kit/button.tsx'
import { Reset } from '#ui/base/kit/icons/registry.ts'
import { RangeSlider } from '#ui/base/kit/range-slider.tsx'
import { Text } from '#ui/base/kit/text.tsx'
import { effortLabel } from '../selection.ts'

export interface EffortControlProps {
  levels: readonly string[]
  /** Empty when it is none of the levels. */
  effort: string
  defaultEffort: string | null
  disabled: boolean
  /** While the thumb moves. */
  onChange: (level: string) => void
  /** Once it is let go, or the default is asked for. */
  onCommit?: (level: string) => void
}

/** How long a model may think. */
export function EffortControl({ levels, effort, defaultEffort, disabled, onChange, onCommit }: EffortControlProps) {
  const place = levels.indexOf(effort)
  const label = place < 0 ? 'Choose effort' : effortLabel(effort)
  const reset = () => {
    if (defaultEffort === null) return
    onChange(defaultEffort)
    onCommit?.(defaultEffort)
  }
  return (
    <div className="flex flex-col gap-0.5">
      <div className="grid grid-cols-[1fr_auto_1fr] items-center">
        <Text weight="medium" className="col-start-2 text-ui-compact">
          {label}
        </Text>
        <IconButton
          icon={Reset}
          size="compact-xs"
          label="Reset reasoning to model default"
          title="Reset to default"
          disabled={disabled || defaultEffort === null || effort === defaultEffort}
          onClick={reset}
          className="justify-self-end"
        />
      </div>
      {(levels.length > 1 || place < 0) && (
        <RangeSlider
          aria-label="Reasoning effort"
          value={place}
          min={place < 0 ? -1 : 0}
          max={levels.length - 1}
          marks={levels.map((_, index) => index)}
          valueText={label}
          disabled={disabled}
          onValueChange={(next) => levels[next] !== undefined && onChange(levels[next])}
          {...(onCommit && {
            onValueCommitted: (next: number) => levels[next] !== undefined && onCommit(levels[next]),
          })}
        />
      )}
    </div>
  )
}
