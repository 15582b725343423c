import type { CSSProperties } from 'react'
import { ToggleGroupItem } from '../../kit/toggle-group.tsx'
import type { Scheme, Theme } from '../presets.ts'

export function ThemePreviewTile({ theme, scheme }: { theme: Theme; scheme: Scheme }) {
  const { accent, background, foreground, sidebar } = theme[scheme]
  const colors = {
    '--preview-bg': background,
    '--preview-edge': `${foreground}25`,
    '--preview-sidebar': sidebar,
    '--preview-fg': foreground,
    '--preview-accent': accent,
  } as CSSProperties

  return (
    <ToggleGroupItem value={theme.id} aria-label={theme.name}>
      <span
        style={colors}
        className="flex h-16 w-full forced-color-adjust-none overflow-hidden rounded-md border border-(--preview-edge) bg-(--preview-bg)"
      >
        <span className="w-1/4 border-e border-(--preview-edge) bg-(--preview-sidebar)" />
        <span className="flex flex-1 flex-col justify-center gap-1.5 px-2.5">
          <span className="h-1 w-3/4 rounded-full bg-(--preview-fg)" />
          <span className="h-1 w-1/2 rounded-full bg-(--preview-fg) opacity-40" />
          <span className="mt-0.5 h-2 w-6 rounded-full bg-(--preview-accent)" />
        </span>
      </span>
      <span className="w-full truncate font-medium">{theme.name}</span>
    </ToggleGroupItem>
  )
}
