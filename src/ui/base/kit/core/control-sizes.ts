export type IconSize = 'xs' | 'sm' | 'md' | 'lg'
export type ControlSize = 'sm' | 'md' | 'lg'

export const iconSizes = {
  xs: 'size-icon-xs',
  sm: 'size-icon-sm',
  md: 'size-icon-md',
  lg: 'size-icon-lg',
} as const satisfies Record<IconSize, string>

/** Height and corners of text fields, selects and segmented controls. */
export const controlSizes = {
  sm: 'h-control-sm rounded-sm',
  md: 'h-control-md rounded-md',
  lg: 'h-control-lg rounded-lg',
} as const satisfies Record<ControlSize, string>

/** Height alone, for controls whose variant fixes the corners. */
export const controlHeights = {
  sm: 'h-control-sm',
  md: 'h-control-md',
  lg: 'h-control-lg',
} as const satisfies Record<ControlSize, string>
