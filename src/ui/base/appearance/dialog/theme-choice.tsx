import { Field, FieldTitle } from '../../kit/field.tsx'
import { IconButton } from '../../kit/button.tsx'
import { Trash2 } from '../../kit/icons/registry.ts'
import { ToggleGroup } from '../../kit/toggle-group.tsx'
import { appearanceStore, useAppearance } from '../page-appearance.ts'
import { ThemePreviewTile } from './theme-preview-tile.tsx'

/** The pictures stand in line with the fields; only the wash of the chosen tile steps out. */
const grid = '-mx-2 w-auto grid-cols-2 sm:grid-cols-3'

export function ThemeChoice() {
  const { settings, scheme } = useAppearance()
  const { presets } = appearanceStore
  const selection = {
    variant: 'tile',
    className: grid,
    value: [settings.theme.id],
    // Pressing the current tile reports an empty choice, and the current theme stays.
    onValueChange: ([id]: string[]) => {
      const theme = [...presets, ...settings.saved].find((candidate) => candidate.id === id)
      if (theme) appearanceStore.selectTheme(theme)
    },
  } as const

  return (
    <>
      <Field data-ui-target="appearance.theme">
        <FieldTitle>Theme</FieldTitle>
        <ToggleGroup aria-label="Theme presets" {...selection}>
          {presets.map((theme) => (
            <ThemePreviewTile key={theme.id} theme={theme} scheme={scheme} />
          ))}
        </ToggleGroup>
      </Field>
      {settings.saved.length > 0 && (
        <Field>
          <FieldTitle>Your themes</FieldTitle>
          <ToggleGroup aria-label="Saved themes" {...selection}>
            {settings.saved.map((theme) => (
              <div key={theme.id} className="relative flex min-w-0">
                <ThemePreviewTile theme={theme} scheme={scheme} />
                <IconButton
                  className="absolute end-3 top-3"
                  variant="plain"
                  size="compact-xs"
                  icon={Trash2}
                  label={`Delete ${theme.name}`}
                  data-one-by-one
                  onClick={({ currentTarget: { parentElement: tile } }) => {
                    // The keyboard stays where it was, for whoever clears out several.
                    const neighbour = tile?.nextElementSibling ?? tile?.previousElementSibling
                    neighbour?.querySelector<HTMLElement>('button:last-child')?.focus()
                    appearanceStore.removeTheme(theme.id)
                  }}
                />
              </div>
            ))}
          </ToggleGroup>
        </Field>
      )}
    </>
  )
}
