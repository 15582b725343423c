import { Separator as HeadlessSeparator } from '@base-ui/react/separator'
import { mergeClassNames } from './core/merge-class-names.ts'
import type { PartProps } from './core/part-props.ts'

const tones = {
  default: 'bg-line',
  strong: 'bg-line-strong',
  soft: 'bg-line/60',
}

export interface SeparatorProps extends PartProps<typeof HeadlessSeparator> {
  tone?: keyof typeof tones
}

export function Separator({ orientation = 'horizontal', tone = 'default', className, ...props }: SeparatorProps) {
  return (
    <HeadlessSeparator
      orientation={orientation}
      className={mergeClassNames(
        'shrink-0',
        orientation === 'vertical' ? 'w-px self-stretch' : 'h-px w-full',
        tones[tone],
        className,
      )}
      {...props}
    />
  )
}
