import { useState } from 'react'
import { pageBridge } from '../../common/page-bridge.ts'
import { Button } from '../../kit/button.tsx'
import { Field, FieldDescription, FieldGroup, FieldTitle } from '../../kit/field.tsx'
import { SegmentedControl, type SegmentOption } from '../../kit/segmented-control.tsx'
import { Switch } from '../../kit/switch.tsx'
import { FailureText, Text } from '../../kit/text.tsx'
import { contrastRatio, textContrast } from '../colour.ts'
import { appearanceStore, useAppearance, useNativeAppearanceError } from '../page-appearance.ts'
import type { AppearanceMode } from '../preferences.ts'
import { paletteFields, type Scheme } from '../presets.ts'
import { PaletteColourField } from './palette-colour-field.tsx'
import { SaveThemeForm } from './save-theme-form.tsx'
import { ThemeChoice } from './theme-choice.tsx'

const modes: SegmentOption<AppearanceMode>[] = [
  { value: 'system', label: 'System' },
  { value: 'light', label: 'Light' },
  { value: 'dark', label: 'Dark' },
]

const palettes: SegmentOption<Scheme>[] = [
  { value: 'light', label: 'Light palette' },
  { value: 'dark', label: 'Dark palette' },
]

const canBeTranslucent = pageBridge.appInfo?.platform !== 'linux'

export function AppearanceSettings() {
  const { settings, scheme, error } = useAppearance()
  const nativeError = useNativeAppearanceError()
  const [editedScheme, setEditedScheme] = useState<Scheme>(scheme)
  const [saveError, setSaveError] = useState<string | null>(null)
  const palette = settings.theme[editedScheme]
  const alert = error ?? nativeError ?? saveError

  /** The palette that the person now sees is the one they will want to edit. */
  const editShownPalette = () => setEditedScheme(appearanceStore.getSnapshot().scheme)

  return (
    <div className="flex flex-col gap-7">
      <FieldGroup className="gap-5">
        <Field data-ui-target="appearance.mode">
          <FieldTitle>Appearance</FieldTitle>
          <SegmentedControl
            className="self-start"
            tone="muted"
            aria-label="Appearance mode"
            options={modes}
            value={settings.mode}
            onValueChange={(mode) => {
              appearanceStore.setMode(mode)
              editShownPalette()
            }}
          />
        </Field>
        <ThemeChoice />
      </FieldGroup>

      <FieldGroup className="gap-5">
        <Field data-ui-target="appearance.colors">
          <FieldTitle>Custom colours</FieldTitle>
          <FieldDescription>Each theme keeps a separate palette for light and dark appearance.</FieldDescription>
          <SegmentedControl
            className="self-start"
            tone="muted"
            aria-label="Palette to edit"
            options={palettes}
            value={editedScheme}
            onValueChange={setEditedScheme}
          />
        </Field>
        <div key={editedScheme} className="grid gap-4 sm:grid-cols-2">
          {paletteFields.map((field) => (
            <PaletteColourField
              key={field}
              field={field}
              value={palette[field]}
              onChange={(text) => appearanceStore.setColor(editedScheme, field, text)}
            />
          ))}
        </div>
        {contrastRatio(palette.foreground, palette.background) < textContrast && (
          <Text as="p" role="status" size="sm" tone="warning">
            These text and background colours have low contrast. Choose colours with more separation for easier reading.
          </Text>
        )}
        {canBeTranslucent && (
          <Field data-ui-target="appearance.translucent" label="Translucent sidebar">
            <div className="flex items-center gap-3">
              <Switch
                id="theme-glass"
                tone="neutral"
                checked={settings.translucent}
                onCheckedChange={appearanceStore.setTranslucent}
              />
              <FieldDescription>
                Frosts the sidebar on Macs, even when the app is in the background. Respects Reduce Transparency.
              </FieldDescription>
            </div>
          </Field>
        )}
        <SaveThemeForm onResult={setSaveError} />
      </FieldGroup>

      <FailureText>{alert}</FailureText>

      <div className="flex items-center justify-between gap-3 border-t pt-4">
        <Text tone="muted" truncate>
          Current theme: {settings.theme.name}
        </Text>
        <Button
          variant="ghost"
          size="compact-md"
          onClick={() => {
            appearanceStore.reset()
            editShownPalette()
          }}
        >
          Reset appearance
        </Button>
      </div>
    </div>
  )
}
