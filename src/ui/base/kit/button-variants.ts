import type { IconSize } from './core/control-sizes.ts'
import { controlMotion, focusOutline, focusOutlineInside, pressedState } from './core/states.ts'

const controlInk = 'text-[color:var(--control-ink,var(--color-fg))]'

/** Fill, ink and effects of each variant; the states are defined in theme.css. */
export const buttonVariantClasses = {
  primary:
    'bg-action text-action-fg hovered:bg-[color-mix(in_srgb,var(--color-action-fg)_12%,var(--color-action))] pressed:bg-[color-mix(in_srgb,var(--color-action-fg)_20%,var(--color-action))]',
  secondary:
    'bg-control text-fg hovered:bg-[color-mix(in_srgb,var(--color-fg)_6%,var(--color-control))] opened:bg-[color-mix(in_srgb,var(--color-fg)_6%,var(--color-control))] pressed:bg-[color-mix(in_srgb,var(--color-fg)_11%,var(--color-control))]',
  floating:
    'bg-bg text-fg shadow-edge duration-150 ease-standard hovered:bg-[color-mix(in_srgb,var(--color-fg)_3%,var(--color-bg))] pressed:bg-[color-mix(in_srgb,var(--color-fg)_5%,var(--color-bg))] unfolded:bg-[color-mix(in_srgb,var(--color-fg)_5%,var(--color-bg))] opened:bg-[color-mix(in_srgb,var(--color-fg)_5%,var(--color-bg))]',
  title:
    'bg-bg text-fg leading-copy shadow-title backdrop-blur-sm hovered:bg-[color-mix(in_srgb,var(--color-fg)_4%,var(--color-bg))] pressed:bg-[color-mix(in_srgb,var(--color-fg)_5%,var(--color-bg))] unfolded:bg-[color-mix(in_srgb,var(--color-fg)_5%,var(--color-bg))] opened:bg-[color-mix(in_srgb,var(--color-fg)_5%,var(--color-bg))]',
  inset: 'bg-transparent text-fg leading-copy hovered:bg-fg/4 pressed:bg-fg/5 unfolded:bg-fg/5 opened:bg-fg/5',
  glass:
    'border-frost-edge bg-frost text-fg shadow-frost backdrop-blur-md backdrop-saturate-150 hovered:bg-frost-hover unfolded:bg-selected opened:bg-selected motion-safe:pressed:scale-97',
  outline: `border-outline-edge bg-outline-fill ${controlInk} hovered:bg-surface-hover hovered:text-fg unfolded:bg-selected unfolded:text-fg opened:bg-surface-hover`,
  ghost:
    'bg-transparent text-fg-muted hovered:bg-surface-hover hovered:text-fg pressed:bg-surface-pressed unfolded:bg-selected unfolded:text-fg opened:bg-surface-hover opened:text-fg',
  plain: `bg-transparent ${controlInk} hovered:bg-surface-hover hovered:text-fg pressed:bg-surface-pressed opened:bg-surface-hover opened:text-fg`,
  ink: 'bg-fg text-bg hovered:bg-fg/85',
  quietDanger:
    'bg-transparent text-fg-muted hovered:bg-surface-hover hovered:text-tone-danger pressed:bg-surface-pressed',
  quiet:
    'bg-transparent text-fg-muted hovered:bg-surface-hover hovered:text-fg pressed:bg-surface-pressed opened:bg-surface-hover opened:text-fg',
  danger: 'bg-danger-fill text-tone-danger hovered:bg-danger-fill-hover',
  info: 'bg-tone-info text-bg hovered:brightness-92',
  link: 'bg-transparent text-fg underline decoration-line-strong underline-offset-3 hovered:decoration-fg',
  actionLink: 'bg-transparent text-action hovered:underline hovered:underline-offset-4',
}

export type ButtonVariant = keyof typeof buttonVariantClasses

const insideOutline: ReadonlySet<ButtonVariant> = new Set(['ghost', 'plain', 'quiet', 'quietDanger', 'actionLink'])

const compactSvg = '[&_svg]:pointer-events-none [&_svg]:shrink-0'

export const buttonSizes = {
  xs: { classes: 'h-control-xs gap-1 rounded-sm px-1.5 text-ui-sm', icon: 'sm', start: '-ms-1.5', end: '-me-1.5' },
  sm: { classes: 'h-control-sm gap-1 rounded-sm px-2 text-ui-sm', icon: 'sm', start: '-ms-2', end: '-me-2' },
  md: { classes: 'h-control-md gap-1.5 rounded-md px-3 text-ui-md', icon: 'md', start: '-ms-3', end: '-me-3' },
  lg: { classes: 'h-control-lg gap-1.5 rounded-lg px-4 text-ui-md', icon: 'md', start: '-ms-4', end: '-me-4' },
  xl: { classes: 'h-control-xxl gap-2 rounded-xl px-6 text-ui-lg', icon: 'lg', start: '-ms-6', end: '-me-6' },
  'compact-xs': {
    classes: `h-control-xs gap-1 rounded-md px-2 text-ui-sm ${compactSvg} [&_svg:not([class*='size-'])]:size-icon-xs`,
    icon: 'xs',
    start: '-ms-2',
    end: '-me-2',
  },
  compact: {
    classes: `h-control-sm gap-1 rounded-md px-2.5 text-ui-compact ${compactSvg} [&_svg:not([class*='size-'])]:size-icon-sm`,
    icon: 'sm',
    start: '-ms-2.5',
    end: '-me-2.5',
  },
  'compact-md': {
    classes: `h-control-md gap-1.5 rounded-lg px-2.5 text-ui-md leading-copy ${compactSvg} [&_svg:not([class*='size-'])]:size-icon-md`,
    icon: 'md',
    start: '-ms-2.5',
    end: '-me-2.5',
  },
  'compact-lg': {
    classes: `h-control-lg gap-1.5 rounded-lg px-2.5 text-ui-md leading-copy ${compactSvg} [&_svg:not([class*='size-'])]:size-icon-md`,
    icon: 'md',
    start: '-ms-2.5',
    end: '-me-2.5',
  },
} as const satisfies Record<string, { classes: string; icon: IconSize; start: string; end: string }>

export type ButtonSize = keyof typeof buttonSizes

/** A compact button with an icon at one side has less padding there; the icon brings its own air. */
export const compactIconPadding: Partial<Record<ButtonSize, { start: string; end: string; marked: string }>> = {
  'compact-xs': {
    start: 'ps-1.5',
    end: 'pe-1.5',
    marked: 'has-data-[icon=inline-start]:ps-1.5 has-data-[icon=inline-end]:pe-1.5',
  },
  compact: {
    start: 'ps-1.5',
    end: 'pe-1.5',
    marked: 'has-data-[icon=inline-start]:ps-1.5 has-data-[icon=inline-end]:pe-1.5',
  },
  'compact-md': {
    start: 'ps-2',
    end: 'pe-2',
    marked: 'has-data-[icon=inline-start]:ps-2 has-data-[icon=inline-end]:pe-2',
  },
  'compact-lg': {
    start: 'ps-2',
    end: 'pe-2',
    marked: 'has-data-[icon=inline-start]:ps-2 has-data-[icon=inline-end]:pe-2',
  },
}

export const multilineHeights: Record<ButtonSize, string> = {
  xs: 'min-h-control-xs',
  sm: 'min-h-control-sm',
  md: 'min-h-control-md',
  lg: 'min-h-control-lg',
  xl: 'min-h-control-xxl',
  'compact-xs': 'min-h-control-xs',
  compact: 'min-h-control-sm',
  'compact-md': 'min-h-control-md',
  'compact-lg': 'min-h-control-lg',
}

export const iconButtonSizes = {
  xs: { classes: 'size-control-xs rounded-sm', icon: 'xs' },
  sm: { classes: 'size-control-sm rounded-sm', icon: 'md' },
  md: { classes: 'size-control-md rounded-md', icon: 'md' },
  lg: { classes: 'size-control-lg rounded-lg', icon: 'lg' },
  'compact-xs': { classes: 'size-control-xs rounded-md', icon: 'xs' },
  compact: { classes: 'size-control-sm rounded-md', icon: 'md' },
  'compact-md': { classes: 'size-control-md rounded-lg', icon: 'md' },
  'compact-lg': { classes: 'size-control-lg rounded-lg', icon: 'md' },
} as const satisfies Partial<Record<ButtonSize, { classes: string; icon: IconSize }>>

export type IconButtonSize = keyof typeof iconButtonSizes

/** What every button has before its variant, its size and the caller add to it. */
export function buttonBaseClasses(variant: ButtonVariant) {
  return [
    'relative inline-flex items-center justify-center gap-1.5 rounded-md border border-transparent font-medium',
    'cursor-pointer whitespace-nowrap select-none data-disabled:cursor-not-allowed data-disabled:opacity-50',
    controlMotion,
    pressedState,
    insideOutline.has(variant) ? focusOutlineInside : focusOutline,
    buttonVariantClasses[variant],
  ]
}
