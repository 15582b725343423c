import type { CSSProperties } from 'react'
import './welcome-styles.css'

const ink = '#17180e'
const faded = (color: string, percent: number) => `color-mix(in srgb, ${color} ${percent}%, transparent)`

/** Inline style of the welcome screen: its palette is the brand's, whatever theme is chosen. */
export const welcomeBrandTokens = {
  '--color-bg': '#f1f93c',
  '--color-fg': ink,
  '--color-fg-muted': '#51542a',
  '--color-fg-subtle': '#51542a',
  '--color-surface': faded('#f1f93c', 78),
  '--color-control': faded('#f1f93c', 78),
  '--color-surface-hover': faded(ink, 8),
  '--color-surface-pressed': faded(ink, 12),
  '--color-field': 'transparent',
  '--color-line': faded(ink, 16),
  '--color-line-strong': faded(ink, 24),
  '--color-brand': ink,
  '--color-action': ink,
  '--color-focus': ink,
  '--color-brand-fg': '#fffff2',
  '--color-action-fg': '#fffff2',
} as CSSProperties

export const welcomeLayoutStyles = {
  screen:
    'grid h-full grid-rows-[minmax(0,1fr)] grid-cols-[minmax(25rem,0.88fr)_1.12fr] overflow-clip bg-bg text-fg selection:bg-fg selection:text-bg max-[900px]:grid-cols-[1.15fr_0.85fr] max-[720px]:grid-cols-1',
  // Scrolls in a low window, so that nothing in it is out of reach.
  entry: 'relative z-1 flex min-w-0 flex-col overflow-y-auto px-10 py-8 *:shrink-0',
  headline: 'text-[clamp(1.875rem,2.5vw,2.25rem)] leading-[1.12] font-semibold tracking-[-0.03em]',
  panel: 'group/film relative min-w-0 max-[720px]:hidden',
  orbit: 'absolute top-1/2 left-[56%] aspect-square -translate-1/2 rounded-full border border-line',
  // A little above the middle, and smaller in a low window: the words below it stay free.
  artwork:
    'absolute top-[calc(50%-1.25rem)] left-[14%] w-[112%] max-w-[min(52rem,110vh)] -translate-y-1/2 -rotate-8 max-[900px]:w-[155%]',
} as const

/** Only a panel that is marked as playing moves. */
const loop =
  '[animation-play-state:paused] group-data-[playing=true]/film:[animation-play-state:running] [animation-duration:12s] [animation-iteration-count:infinite] [animation-timing-function:cubic-bezier(0.77,0,0.175,1)]'

export const welcomeMotionStyles = {
  message: 'motion-safe:animate-[welcome-arrive_750ms_var(--ease-focus)]',
  start:
    'transition-[translate,background-color] duration-move ease-ui-out hover:-translate-y-0.5 hover:bg-[#2c2e16] focus-visible:outline-offset-4 motion-reduce:transition-none',
  firstDot: `${loop} [animation-name:welcome-drift]`,
  secondDot: `${loop} [animation-delay:-6s] [animation-name:welcome-drift]`,
  artwork: `${loop} [animation-name:welcome-float]`,
} as const
