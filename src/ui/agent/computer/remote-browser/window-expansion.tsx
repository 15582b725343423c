import { IconButton } from '#ui/base/kit/button.tsx'
import { iconRegistry } from '#ui/base/kit/icons/registry.ts'

/** Widens the browser pane to the whole window and back. */
export interface WindowExpansion {
  readonly expanded: boolean
  toggle(): void
}

export function ExpansionButton({ expansion }: { expansion: WindowExpansion }) {
  const { expanded, toggle } = expansion
  return (
    <IconButton
      icon={expanded ? iconRegistry.MinimizeScreen : iconRegistry.Maximize2}
      label={expanded ? 'Restore split view' : 'Expand to window'}
      size="compact"
      pressed={expanded}
      data-expansion
      onClick={toggle}
    />
  )
}
