import { useState, type ComponentType } from 'react'
import { appearanceStore, useAppearance } from '#ui/base/appearance/page-appearance.ts'
import type { AppearanceMode } from '#ui/base/appearance/preferences.ts'
import { Field } from '#ui/base/kit/field.tsx'
import { Inline, Stack } from '#ui/base/kit/layout.tsx'
import { Link } from '#ui/base/kit/link.tsx'
import { SegmentedControl } from '#ui/base/kit/segmented-control.tsx'
import { Select } from '#ui/base/kit/select.tsx'
import { Switch } from '#ui/base/kit/switch.tsx'
import { Text } from '#ui/base/kit/text.tsx'
import { TooltipProvider } from '#ui/base/kit/tooltip-provider.tsx'
import { forceReducedMotion } from './reduced-motion.ts'
import { ContentAmountContext, Family, type ContentAmount } from './sample.tsx'
import { ButtonSamples } from './sections/buttons.tsx'
import { DialogSamples } from './sections/dialogs.tsx'
import { DisplaySamples } from './sections/display.tsx'
import { FieldSamples } from './sections/fields.tsx'
import { IconSamples } from './sections/icons.tsx'
import { LayoutSamples } from './sections/layout.tsx'
import { ListSamples } from './sections/lists.tsx'
import { PopupSamples } from './sections/popups.tsx'
import { SmallControlSamples } from './sections/small-controls.tsx'

const families: { id: string; title: string; Samples: ComponentType }[] = [
  { id: 'buttons', title: 'Buttons', Samples: ButtonSamples },
  { id: 'fields', title: 'Fields and inputs', Samples: FieldSamples },
  { id: 'small-controls', title: 'Small controls', Samples: SmallControlSamples },
  { id: 'popups', title: 'Menus, selects, popovers and tooltips', Samples: PopupSamples },
  { id: 'dialogs', title: 'Dialogs and sheets', Samples: DialogSamples },
  { id: 'lists', title: 'Lists, settings and disclosures', Samples: ListSamples },
  { id: 'display', title: 'Avatars, badges and notices', Samples: DisplaySamples },
  { id: 'layout', title: 'Text, surfaces and scrolling', Samples: LayoutSamples },
  { id: 'icons', title: 'Icons', Samples: IconSamples },
]

export function Gallery() {
  const [amount, setAmount] = useState<ContentAmount>('usual')
  return (
    <TooltipProvider>
      <ContentAmountContext value={amount}>
        <div className="grid h-full grid-cols-[240px_minmax(0,1fr)] bg-rail">
          <Stack gap="x3" className="relative overflow-y-auto px-5 py-6">
            <Switches amount={amount} onAmountChange={setAmount} />
            <Stack as="nav" gap="sm">
              {families.map(({ id, title }) => (
                <Link key={id} href={`#${id}`} tone="muted" underline="hover">
                  {title}
                </Link>
              ))}
            </Stack>
          </Stack>
          <main className="relative my-2 me-2 overflow-y-auto rounded-xl border border-sheet-edge bg-bg p-8">
            <Stack gap="x4" className="mx-auto max-w-page">
              {families.map(({ id, title, Samples }) => (
                <Family key={id} id={id} title={title}>
                  <Samples />
                </Family>
              ))}
            </Stack>
          </main>
        </div>
      </ContentAmountContext>
    </TooltipProvider>
  )
}

const modes: { value: AppearanceMode; label: string }[] = [
  { value: 'system', label: 'System' },
  { value: 'light', label: 'Light' },
  { value: 'dark', label: 'Dark' },
]

function Switches({
  amount,
  onAmountChange,
}: {
  amount: ContentAmount
  onAmountChange: (next: ContentAmount) => void
}) {
  const { settings } = useAppearance()
  const themes = appearanceStore.presets
  return (
    <Stack gap="xl">
      <Text weight="semibold">Component gallery</Text>
      <Field label="Scheme">
        <SegmentedControl
          block
          size="sm"
          options={modes}
          value={settings.mode}
          onValueChange={appearanceStore.setMode}
        />
      </Field>
      <Field label="Theme">
        <Select
          block
          size="sm"
          options={themes.map(({ id, name }) => ({ value: id, label: name }))}
          value={settings.theme.id}
          placeholder="Custom"
          onValueChange={(id) => {
            const theme = themes.find((candidate) => candidate.id === id)
            if (theme) appearanceStore.selectTheme(theme)
          }}
        />
      </Field>
      <Field label="Content">
        <SegmentedControl
          block
          size="sm"
          options={[
            { value: 'usual', label: 'Usual' },
            { value: 'much', label: 'Too much' },
          ]}
          value={amount}
          onValueChange={onAmountChange}
        />
      </Field>
      <Inline justify="between" as="label">
        <Text>Reduced motion</Text>
        <Switch size="sm" onCheckedChange={(reduced) => forceReducedMotion(reduced)} />
      </Inline>
    </Stack>
  )
}
