import { IconButton } from '#ui/base/kit/button.tsx'
import { iconRegistry } from '#ui/base/kit/icons/registry.ts'
import { paneElementIds } from '../chrome/pane-limits.ts'
import { shortcutLabel } from '../shortcuts.ts'

export interface SidebarToggleProps {
  platform: string | undefined
  collapsed: boolean
  onToggle: () => void
}

/** Elsewhere the toggle stands beside the window's own controls, and looks like them. */
export const hasControlsInHeader = (platform: string | undefined) => platform === 'linux' || platform === 'win32'

export function SidebarToggle({ platform, collapsed, onToggle }: SidebarToggleProps) {
  const label = collapsed ? 'Show sidebar' : 'Hide sidebar'
  const inHeader = hasControlsInHeader(platform)
  return (
    <IconButton
      icon={iconRegistry.PanelLeft}
      label={label}
      title={`${label} ${shortcutLabel('B', platform)}`}
      aria-keyshortcuts={platform === 'darwin' ? 'Meta+B' : 'Control+B'}
      aria-controls={paneElementIds.navigation}
      size={inHeader ? 'compact' : 'compact-md'}
      shape={inHeader ? 'square' : 'circle'}
      onClick={onToggle}
    />
  )
}
