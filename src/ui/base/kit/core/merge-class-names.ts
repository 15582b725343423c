import { extendTailwindMerge } from 'tailwind-merge'

const textSizes = [
  'ui-xs',
  'ui-sm',
  'ui-compact',
  'ui-md',
  'ui-field',
  'ui-field-narrow',
  'ui-lg',
  'ui-xl',
  'ui-xxl',
  'ui-display',
  'ui-heading',
  'ui-title',
  'ui-body',
  'ui-subheading',
]

const sizes = [
  'control-xs',
  'control-sm',
  'control-md',
  'control-lg',
  'control-xl',
  'control-xxl',
  'badge-sm',
  'badge-md',
  'titlebar',
  'icon-xs',
  'icon-sm',
  'icon-md',
  'icon-lg',
  'dialog-height-md',
  'dialog-height-lg',
  'popover-tall',
]

const containerWidths = [
  'dialog-sm',
  'dialog-md',
  'dialog-lg',
  'sheet',
  'sheet-bottom',
  'popover-sm',
  'popover-md',
  'popover-lg',
  'popover-panel',
  'popover-split',
  'menu',
  'page',
  'talk',
]

const shadows = [
  'lift-sm',
  'lift-md',
  'lift-lg',
  'suggestions',
  'popover-panel',
  'popover-faint',
  'popover-menu',
  'edge',
  'menu',
  'composer',
  'title',
  'frost',
  'orlet-card',
  'orlet-button',
]

const easings = [
  'ui-out',
  'ui-in-out',
  'ui-in',
  'standard',
  'focus',
  'decelerate',
  'emphasized',
  'spring',
  'pulse',
  'orlet',
]

/** Every scale of theme.css that the merger cannot guess from the class alone. */
export const classMergeConfig = {
  extend: {
    theme: {
      text: textSizes,
      leading: ['label', 'copy', 'ui-heading'],
      tracking: ['ui-snug', 'ui-tight', 'ui-symbols'],
      radius: ['ui-xs', 'xxl', 'panel', 'popup', 'popup-panel'],
      shadow: shadows,
      spacing: sizes,
      container: containerWidths,
      ease: easings,
      animate: ['ui-spin', 'ui-turn', 'spinner-pulse', 'shimmer', 'skeleton-pulse', 'sheen', 'blade'],
    },
    classGroups: {
      'bg-grain': ['bg-grain'],
      duration: [{ duration: ['hover', 'move', 'pane'] }],
      'text-trim': ['text-trim'],
      // Not a colour: it stands beside one.
      'text-sheen': ['text-sheen'],
    },
  },
}

/** Joins class lists; of two classes that set the same property the later one stays. */
export const mergeClassNames = extendTailwindMerge<'bg-grain' | 'text-trim' | 'text-sheen'>(classMergeConfig)
