import { Tabs as HeadlessTabs } from '@base-ui/react/tabs'
import { createContext, use, useCallback, useState } from 'react'
import { mergeClassNames } from './core/merge-class-names.ts'
import type { PartProps } from './core/part-props.ts'
import { disabledState, focusOutline } from './core/states.ts'
import { IconSlot, type IconSource } from './icon-slot.tsx'

type TabsVariant = 'pill' | 'pill-row' | 'underline' | 'line' | 'chip'
type TabsSize = 'sm' | 'md'

const TabsContext = createContext<{ variant: TabsVariant; size: TabsSize }>({ variant: 'pill', size: 'md' })

export interface TabsProps extends PartProps<typeof HeadlessTabs.Root> {
  variant?: TabsVariant
  size?: TabsSize
}

export function Tabs({ variant = 'pill', size = 'md', className, ...props }: TabsProps) {
  return (
    <TabsContext value={{ variant, size }}>
      <HeadlessTabs.Root
        className={mergeClassNames('flex min-h-0 min-w-0 flex-col data-[orientation=vertical]:flex-row', className)}
        {...props}
      />
    </TabsContext>
  )
}

const lists: Record<TabsVariant, string> = {
  pill: 'w-fit max-w-full gap-0.5 bg-surface p-0.5',
  'pill-row': 'w-fit max-w-full gap-1 rounded-xl bg-surface-sunken p-1 dark:bg-bg',
  underline:
    'data-[orientation=horizontal]:-mx-1.5 data-[orientation=horizontal]:gap-3 data-[orientation=horizontal]:overflow-x-auto data-[orientation=horizontal]:edge-fade data-[orientation=vertical]:pe-1',
  line: '-mb-px gap-5',
  chip: 'gap-0.5',
}

const underlineRule =
  'bg-linear-to-r from-line to-line bg-no-repeat data-[orientation=horizontal]:bg-size-[calc(100%-12px)_1px] data-[orientation=horizontal]:bg-bottom data-[orientation=vertical]:bg-size-[1px_100%] data-[orientation=vertical]:bg-right'

export interface TabsListProps extends PartProps<typeof HeadlessTabs.List> {
  /** The base line of the underline variant. */
  rule?: boolean
}

export function TabsList({ rule = true, className, children, ...props }: TabsListProps) {
  const { variant, size } = use(TabsContext)
  const underline = variant === 'underline'
  return (
    <HeadlessTabs.List
      data-scroll-fade={underline ? '' : undefined}
      className={mergeClassNames(
        'relative isolate flex min-w-0 shrink-0 items-center data-[orientation=vertical]:flex-col data-[orientation=vertical]:items-stretch',
        lists[variant],
        variant === 'pill' && (size === 'sm' ? 'rounded-sm' : 'rounded-md'),
        underline && rule && underlineRule,
        className,
      )}
      {...props}
    >
      {variant !== 'line' && variant !== 'chip' && <ActiveTabIndicator />}
      {children}
    </HeadlessTabs.List>
  )
}

const boxIndicator =
  'top-0 left-0 h-(--active-tab-height) w-(--active-tab-width) translate-x-(--active-tab-left) translate-y-(--active-tab-top)'

const indicators = {
  pill: `${boxIndicator} border border-line bg-bg shadow-lift-sm`,
  'pill-row': `${boxIndicator} rounded-lg bg-bg shadow-lift-sm dark:bg-surface`,
  underline:
    'rounded-full bg-fg data-[orientation=horizontal]:bottom-0 data-[orientation=horizontal]:left-0 data-[orientation=horizontal]:h-0.5 data-[orientation=horizontal]:w-[calc(var(--active-tab-width)-16px)] data-[orientation=horizontal]:translate-x-[calc(var(--active-tab-left)+8px)] data-[orientation=vertical]:top-0 data-[orientation=vertical]:right-0 data-[orientation=vertical]:h-(--active-tab-height) data-[orientation=vertical]:w-0.5 data-[orientation=vertical]:translate-y-(--active-tab-top)',
}

function ActiveTabIndicator() {
  const { variant, size } = use(TabsContext)
  const [ready, setReady] = useState(false)

  // The first placement is no movement: it is painted before the transitions get their length.
  const awaitFirstPaint = useCallback((element: HTMLElement | null) => {
    if (!element) return
    let frame = requestAnimationFrame(() => {
      frame = requestAnimationFrame(() => setReady(true))
    })
    return () => cancelAnimationFrame(frame)
  }, [])

  return (
    <HeadlessTabs.Indicator
      ref={awaitFirstPaint}
      aria-hidden
      className={mergeClassNames(
        'pointer-events-none absolute -z-1 transition-[translate,width,height] ease-ui-out motion-reduce:duration-0',
        ready ? 'duration-move' : 'duration-0',
        indicators[variant as keyof typeof indicators],
        variant === 'pill' && (size === 'sm' ? 'rounded-ui-xs' : 'rounded-sm'),
      )}
    />
  )
}

const tabs: Record<TabsVariant, Record<TabsSize, string>> = {
  pill: {
    sm: 'h-control-xs rounded-ui-xs px-2 text-ui-sm not-data-active:hovered:bg-surface-hover not-data-active:pressed:bg-surface-pressed',
    md: 'h-control-sm rounded-sm px-3 text-ui-md not-data-active:hovered:bg-surface-hover not-data-active:pressed:bg-surface-pressed',
  },
  'pill-row': bothSizes(
    'h-control-xs rounded-lg px-2 text-ui-sm not-data-active:hovered:bg-surface-hover not-data-active:pressed:bg-surface-pressed dark:not-data-active:hovered:bg-[color-mix(in_srgb,var(--color-bg),var(--color-surface))] dark:not-data-active:pressed:bg-[color-mix(in_srgb,var(--color-bg)_30%,var(--color-surface))]',
  ),
  underline: {
    sm: 'h-control-md rounded-sm px-2 text-ui-sm focus-visible:-outline-offset-6 data-[orientation=vertical]:focus-visible:-outline-offset-2',
    md: 'h-control-lg rounded-sm px-2 text-ui-md focus-visible:-outline-offset-6 data-[orientation=vertical]:focus-visible:-outline-offset-2',
  },
  line: bothSizes(
    'cursor-default border-b border-transparent px-0 py-3 text-ui-md leading-label duration-150 data-active:border-fg',
  ),
  chip: bothSizes(
    'cursor-default gap-1 rounded-full border border-transparent px-2 py-1 text-ui-sm leading-label duration-150 not-data-active:hovered:bg-selected/60 data-active:bg-selected',
  ),
}

function bothSizes(look: string) {
  return { sm: look, md: look }
}

export interface TabProps extends PartProps<typeof HeadlessTabs.Tab> {
  icon?: IconSource
}

export function Tab({ icon, className, children, ...props }: TabProps) {
  const { variant, size } = use(TabsContext)
  return (
    <HeadlessTabs.Tab
      className={mergeClassNames(
        'flex shrink-0 cursor-pointer items-center justify-center gap-1.5 font-medium whitespace-nowrap text-fg-muted transition-[color,background-color,border-color] duration-hover ease-ui-out select-none hovered:text-fg data-active:text-fg motion-reduce:transition-none data-[orientation=vertical]:justify-start',
        focusOutline,
        tabs[variant][size],
        disabledState,
        className,
      )}
      {...props}
    >
      {icon && <IconSlot icon={icon} size="sm" />}
      {children}
    </HeadlessTabs.Tab>
  )
}

export function TabsPanel({ className, ...props }: PartProps<typeof HeadlessTabs.Panel>) {
  return (
    <HeadlessTabs.Panel
      className={mergeClassNames(
        'min-h-0 min-w-0 flex-1 rounded-md text-ui-md leading-copy outline-none focus-visible:outline-2 focus-visible:-outline-offset-4 focus-visible:outline-focus focus-visible:outline-solid',
        className,
      )}
      {...props}
    />
  )
}
