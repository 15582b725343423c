import { mergeClassNames } from './core/merge-class-names.ts'
import type { PartProps } from './core/part-props.ts'
import { Icon } from './icon.tsx'
import { iconRegistry } from './icons/registry.ts'

const tones = {
  default: 'text-fg decoration-line-strong hover:decoration-fg',
  muted: 'text-fg-muted decoration-line hover:text-fg hover:decoration-fg-muted',
  info: 'text-tone-info decoration-tone-info-subtle hover:decoration-tone-info',
  inherit: 'text-inherit decoration-line-strong hover:decoration-current',
}

const underlines = {
  always: 'underline',
  hover: 'no-underline hover:underline focus-visible:underline',
  none: 'no-underline',
}

const sizes = {
  inherit: '',
  xs: 'text-ui-xs font-normal',
  sm: 'text-ui-sm font-normal',
  md: 'text-ui-md font-normal',
}

export interface LinkProps extends PartProps<'a'> {
  tone?: keyof typeof tones
  underline?: keyof typeof underlines
  size?: keyof typeof sizes
  /** Opens outside the application, and says so. */
  external?: boolean
}

export function Link({
  tone = 'default',
  underline = 'always',
  size = 'inherit',
  external,
  className,
  children,
  ...props
}: LinkProps) {
  return (
    <a
      {...(external && { target: '_blank', rel: 'noopener noreferrer' })}
      className={mergeClassNames(
        'cursor-pointer decoration-1 underline-offset-3 transition-[color,text-decoration-color] duration-hover ease-ui-out outline-none focus-visible:rounded-ui-xs focus-visible:outline-2 focus-visible:outline-offset-1 focus-visible:outline-focus focus-visible:outline-solid motion-reduce:transition-none',
        tones[tone],
        underlines[underline],
        sizes[size],
        className,
      )}
      {...props}
    >
      {children}
      {external && (
        <>
          <span aria-hidden>&#8288;</span>
          <Icon icon={iconRegistry.ArrowUp} size="xs" className="inline rotate-45 align-[-0.1em] opacity-72" />
          <span className="sr-only"> (opens in a new window)</span>
        </>
      )}
    </a>
  )
}
