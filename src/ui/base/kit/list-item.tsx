import { isValidElement, type ComponentProps, type ReactNode, type Ref } from 'react'
import { hasContent } from './core/has-content.ts'
import { mergeClassNames } from './core/merge-class-names.ts'
import { renderWithDefaultTag, type RenderElement } from './core/render.ts'
import { disabledState } from './core/states.ts'

const densities = {
  dense: {
    row: 'min-h-control-md gap-2.5 rounded-lg px-2 py-1.5 text-ui-sm',
    text: 'gap-0.5',
    title: 'leading-label',
    description: 'leading-label',
  },
  menu: {
    row: 'gap-1.5 rounded-lg px-2.5 py-2',
    text: 'gap-1',
    title: 'leading-copy',
    description: 'leading-copy',
  },
  compact: { row: 'gap-2 rounded-md px-2 py-1.5', text: '', title: '', description: '' },
  roster: {
    row: 'gap-3 rounded-xl border-0 px-2 py-2.5',
    text: '',
    title: 'text-ui-sm leading-label',
    description: 'leading-copy',
  },
  comfortable: { row: 'gap-3 rounded-lg p-2', text: '', title: '', description: '' },
  panel: {
    row: 'gap-3 rounded-lg p-2',
    text: 'gap-0.5',
    title: 'text-ui-sm leading-label',
    description: 'leading-copy',
  },
  option: {
    row: 'min-h-control-xxl gap-3 rounded-lg border-0 p-3',
    text: 'gap-0.5',
    title: '',
    description: 'text-ui-md leading-copy',
  },
  card: {
    row: 'gap-2.5 rounded-md px-3 py-2.5 text-ui-sm leading-relaxed',
    text: 'gap-1',
    title: 'leading-snug',
    description: 'leading-relaxed',
  },
}

const lineClamps = { 1: 'line-clamp-1', 2: 'line-clamp-2', 3: 'line-clamp-3' }

interface RowState extends Record<string, unknown> {
  selected: boolean
  density: keyof typeof densities
  collapsed: boolean
}

interface RowLook {
  variant: 'plain' | 'outline' | 'pane'
  density: keyof typeof densities
  interactive: boolean
  selected: boolean
  pressed: boolean
}

function background({ variant, density, interactive, selected, pressed }: RowLook) {
  if (pressed) return 'bg-selected'
  if (selected) return variant === 'pane' ? 'bg-bg' : 'bg-brand-subtle'
  if (interactive) {
    if (density === 'panel') return 'hovered:bg-selected/50 pressed:bg-selected/50'
    if (density === 'option') {
      return 'hovered:bg-selected pressed:bg-selected dark:hovered:bg-selected/50 dark:pressed:bg-selected/50'
    }
    if (density === 'menu') return 'hovered:bg-fg/5 pressed:bg-fg/7'
    if (variant === 'pane') return 'hovered:bg-fg/5'
    if (density === 'roster') return 'hovered:bg-brand-subtle'
  }
  if (variant === 'outline') {
    if (interactive) return 'bg-bg hovered:bg-surface-hover pressed:bg-surface-pressed'
    return density === 'card' ? '' : 'bg-bg'
  }
  return interactive ? 'bg-transparent hovered:bg-surface-hover pressed:bg-surface-pressed' : ''
}

function focus(density: keyof typeof densities) {
  if (density === 'dense' || density === 'menu') {
    return 'outline-none focus-visible:border-focus focus-visible:ring-3 focus-visible:ring-focus/50'
  }
  const outline = 'outline-none focus-visible:outline-2 focus-visible:outline-solid'
  return density === 'roster'
    ? `${outline} focus-visible:outline-offset-0 focus-visible:outline-brand`
    : `${outline} focus-visible:-outline-offset-2 focus-visible:outline-focus`
}

const slowDensities = new Set(['dense', 'menu', 'option', 'panel', 'roster'])

const infoPressed =
  'border-tone-info bg-tone-info-subtle inset-ring inset-ring-tone-info hovered:border-tone-info hovered:bg-tone-info-subtle'

type ElementProps = Omit<ComponentProps<'button'>, 'title' | 'children' | 'className' | 'ref'>

export interface ListItemProps extends ElementProps {
  leading?: ReactNode
  title: ReactNode
  description?: ReactNode
  descriptionLines?: keyof typeof lineClamps
  details?: ReactNode
  trailing?: ReactNode
  /** The row is the current one. */
  selected?: boolean
  pressed?: boolean
  pressedTone?: 'neutral' | 'info'
  density?: keyof typeof densities
  variant?: 'plain' | 'outline' | 'pane'
  interactive?: boolean
  /** Shows the leading content only; screen readers still get the rest. */
  collapsed?: boolean
  render?: RenderElement<RowState>
  className?: string
  ref?: Ref<Element>
}

export function ListItem({
  leading,
  title,
  description,
  descriptionLines = 1,
  details,
  trailing,
  selected = false,
  pressed,
  pressedTone = 'neutral',
  density = 'comfortable',
  variant = 'plain',
  interactive = true,
  collapsed = false,
  render,
  className,
  ...props
}: ListItemProps) {
  const look = densities[density]
  const described = hasContent(description)
  const isButton = render ? isValidElement(render) && render.type === 'button' : interactive
  const outline = variant === 'outline'

  const content = (
    <>
      {hasContent(leading) && (
        <span
          className={mergeClassNames(
            'flex shrink-0 items-center justify-center',
            density === 'card' && described && 'mt-0.5 self-start',
          )}
        >
          {leading}
        </span>
      )}
      <span className={mergeClassNames('flex min-w-0 flex-1 flex-col gap-px', look.text, collapsed && 'sr-only')}>
        <span className={mergeClassNames('truncate font-medium', look.title)}>{title}</span>
        {described && (
          <span
            className={mergeClassNames(
              'text-ui-sm font-normal wrap-anywhere text-fg-muted',
              look.description,
              lineClamps[descriptionLines],
            )}
          >
            {description}
          </span>
        )}
        {hasContent(details) && <span className="flex flex-col gap-1">{details}</span>}
      </span>
      {hasContent(trailing) && (
        <span
          className={mergeClassNames(
            'flex shrink-0 items-center gap-1.5 text-fg-muted',
            density === 'option' && 'text-fg',
            collapsed && 'sr-only',
          )}
        >
          {trailing}
        </span>
      )}
    </>
  )

  const element = {
    type: isButton ? 'button' : undefined,
    'aria-current': selected || undefined,
    'aria-pressed': pressed,
    ...props,
    className: mergeClassNames(
      'relative flex w-full items-center overflow-hidden border focus-visible:z-1 border-transparent text-start text-ui-md text-fg no-underline transition-[color,background-color,border-color,box-shadow] duration-hover ease-ui-out motion-reduce:transition-none',
      look.row,
      interactive ? 'cursor-pointer select-none' : 'select-text',
      interactive && (slowDensities.has(density) || variant === 'pane') && 'duration-150 ease-standard',
      outline && 'border border-line',
      outline && interactive && 'hovered:border-line-strong',
      outline && density !== 'card' && 'gap-3 rounded-xl px-4 py-3',
      background({ variant, density, interactive, selected, pressed: pressed ?? false }),
      pressed && outline && pressedTone === 'info' && infoPressed,
      selected && variant === 'pane' && 'shadow-edge',
      interactive && focus(density),
      disabledState,
      collapsed && 'justify-center overflow-visible',
      collapsed && density === 'roster' && 'h-control-xxl p-2',
      className,
    ),
    children: content,
  }

  return renderWithDefaultTag<RowState>({
    defaultTag: interactive ? 'button' : 'div',
    render,
    state: { selected, density, collapsed },
    props: element,
  })
}
