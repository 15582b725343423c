import { Fieldset as HeadlessFieldset } from '@base-ui/react/fieldset'
import { mergeClassNames } from './core/merge-class-names.ts'
import type { PartProps } from './core/part-props.ts'

export function Fieldset({ className, ...props }: PartProps<typeof HeadlessFieldset.Root>) {
  return (
    <HeadlessFieldset.Root
      className={mergeClassNames('m-0 flex min-w-0 flex-col gap-2 border-0 p-0', className)}
      {...props}
    />
  )
}

const legendSizes = { legend: 'text-ui-lg', label: 'text-ui-md' }

export interface FieldsetLegendProps extends PartProps<typeof HeadlessFieldset.Legend> {
  variant?: keyof typeof legendSizes
}

export function FieldsetLegend({ variant = 'legend', className, ...props }: FieldsetLegendProps) {
  return (
    <HeadlessFieldset.Legend
      className={mergeClassNames('font-medium text-fg data-disabled:opacity-50', legendSizes[variant], className)}
      {...props}
    />
  )
}
