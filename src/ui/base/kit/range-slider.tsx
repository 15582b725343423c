import { Slider } from '@base-ui/react/slider'
import { mergeClassNames } from './core/merge-class-names.ts'

export interface RangeSliderProps {
  'aria-label': string
  value: number
  min: number
  max: number
  /** The values that get a mark on the track. */
  marks?: readonly number[]
  /** What the value means, for screen readers. */
  valueText: string
  disabled?: boolean
  /** While the thumb moves. */
  onValueChange: (value: number) => void
  /** Once it is let go. */
  onValueCommitted?: (value: number) => void
  className?: string
}

/** Chooses one of a few steps. */
export function RangeSlider({
  'aria-label': label,
  value,
  min,
  max,
  marks = [],
  valueText,
  disabled = false,
  onValueChange,
  onValueCommitted,
  className,
}: RangeSliderProps) {
  const placeOf = (mark: number) => `${max > min ? ((mark - min) / (max - min)) * 100 : 0}%`
  return (
    <Slider.Root
      value={value}
      min={min}
      max={max}
      step={1}
      disabled={disabled}
      thumbAlignment="edge"
      onValueChange={onValueChange}
      {...(onValueCommitted && { onValueCommitted })}
      className={className}
    >
      <Slider.Control className="flex h-control-sm w-full cursor-pointer touch-none items-center select-none data-disabled:cursor-not-allowed data-disabled:opacity-50">
        <Slider.Track className="relative h-control-xs w-full rounded-md bg-surface-sunken">
          <Slider.Indicator className="rounded-md bg-selected" />
          <span aria-hidden className="absolute inset-x-3 inset-y-0">
            {marks.map((mark) => (
              <span
                key={mark}
                style={{ insetInlineStart: placeOf(mark) }}
                className={mergeClassNames(
                  'absolute top-1/2 size-1 -translate-1/2 rounded-full rtl:translate-x-1/2',
                  mark < value ? 'bg-fg-muted' : 'bg-range-mark',
                  mark === value && 'hidden',
                )}
              />
            ))}
          </span>
          <Slider.Thumb
            getAriaLabel={() => label}
            getAriaValueText={() => valueText}
            className="h-control-xs w-6 rounded-md border border-line bg-knob shadow-lift-sm outline-none has-focus-visible:outline-2 has-focus-visible:outline-offset-1 has-focus-visible:outline-focus"
          />
        </Slider.Track>
      </Slider.Control>
    </Slider.Root>
  )
}
