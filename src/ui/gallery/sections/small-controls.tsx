import { Checkbox } from '#ui/base/kit/checkbox.tsx'
import { iconRegistry } from '#ui/base/kit/icons/registry.ts'
import { Stack } from '#ui/base/kit/layout.tsx'
import { SegmentedControl } from '#ui/base/kit/segmented-control.tsx'
import { Switch } from '#ui/base/kit/switch.tsx'
import { Tab, Tabs, TabsList, TabsPanel } from '#ui/base/kit/tabs.tsx'
import { ToggleGroup, ToggleGroupItem } from '#ui/base/kit/toggle-group.tsx'
import { Column, Samples, useTexts } from '../sample.tsx'

const { Bold, Box, Cloud, Cpu, Italic, Laptop } = iconRegistry
const sizes = ['sm', 'md'] as const
const options = [
  { value: 'day', label: 'Day' },
  { value: 'week', label: 'Week' },
  { value: 'month', label: 'Month' },
]
const places = [
  { value: 'cloud', label: 'Cloud', icon: Cloud },
  { value: 'laptop', label: 'Computer', icon: Laptop },
  { value: 'none', label: 'Nowhere', icon: Box, disabled: true },
]

export function SmallControlSamples() {
  const texts = useTexts()
  return (
    <>
      <Samples name="Switches: accent, neutral; invalid, disabled">
        {(['accent', 'neutral'] as const).flatMap((tone) => [
          ...sizes.flatMap((size) => [
            <Switch key={`${tone}-${size}-off`} aria-label="Off" tone={tone} size={size} />,
            <Switch key={`${tone}-${size}-on`} aria-label="On" tone={tone} size={size} defaultChecked />,
          ]),
          <Switch key={`${tone}-invalid`} aria-label="Invalid" tone={tone} aria-invalid />,
          <Switch key={`${tone}-disabled`} aria-label="Disabled" tone={tone} disabled defaultChecked />,
        ])}
      </Samples>
      <Samples name="Checkboxes: default, neutral; partly, invalid, disabled">
        {(['default', 'neutral'] as const).flatMap((tone) => [
          <Checkbox key={`${tone}-off`} aria-label="Off" tone={tone} />,
          <Checkbox key={`${tone}-on`} aria-label="On" tone={tone} defaultChecked />,
          <Checkbox key={`${tone}-partly`} aria-label="Partly" tone={tone} indeterminate />,
          <Checkbox key={`${tone}-invalid`} aria-label="Invalid" tone={tone} aria-invalid />,
          <Checkbox key={`${tone}-disabled`} aria-label="Disabled" tone={tone} disabled defaultChecked />,
        ])}
      </Samples>
      <Samples name="Segmented controls" align="start">
        {(['sunken', 'muted'] as const).flatMap((tone) =>
          sizes.map((size) => (
            <SegmentedControl
              key={`${tone}-${size}`}
              aria-label="Period"
              tone={tone}
              size={size}
              options={options}
              defaultValue="week"
            />
          )),
        )}
        <SegmentedControl aria-label="Nothing chosen" options={options} />
        <SegmentedControl aria-label="Disabled" options={options} defaultValue="day" disabled />
        <Column>
          <SegmentedControl aria-label="Place" block options={places} defaultValue="cloud" />
          <SegmentedControl aria-label="Place" block layout="stacked" options={places} defaultValue="laptop" />
          <SegmentedControl
            aria-label="Place"
            block
            layout="stacked"
            tone="muted"
            options={places}
            defaultValue="laptop"
          />
        </Column>
      </Samples>
      <Samples name="Toggle groups" align="start">
        {(['ghost', 'outline', 'plain'] as const).map((variant) => (
          <Stack key={variant} gap="md">
            {(['sm', 'md', 'lg'] as const).map((size) => (
              <ToggleGroup key={size} aria-label={variant} variant={variant} size={size} defaultValue={['bold']}>
                <ToggleGroupItem value="bold" icon={Bold} aria-label="Bold" />
                <ToggleGroupItem value="italic" icon={Italic} aria-label="Italic" />
                <ToggleGroupItem value="text">{variant}</ToggleGroupItem>
                <ToggleGroupItem value="off" disabled>
                  Off
                </ToggleGroupItem>
              </ToggleGroup>
            ))}
          </Stack>
        ))}
        {(['card', 'tile'] as const).map((variant) => (
          <Column key={variant}>
            <ToggleGroup aria-label={variant} variant={variant} columns={3} defaultValue={['cpu']}>
              <ToggleGroupItem value="cpu" icon={Cpu}>
                Small
              </ToggleGroupItem>
              <ToggleGroupItem value="box" icon={Box}>
                {texts.title}
              </ToggleGroupItem>
              <ToggleGroupItem value="cloud" icon={Cloud} disabled>
                Large
              </ToggleGroupItem>
            </ToggleGroup>
          </Column>
        ))}
        <ToggleGroup aria-label="Vertical" orientation="vertical" defaultValue={['one']}>
          <ToggleGroupItem value="one">One</ToggleGroupItem>
          <ToggleGroupItem value="two">Another</ToggleGroupItem>
        </ToggleGroup>
      </Samples>
      {(['horizontal', 'vertical'] as const).map((orientation) => (
        <Samples key={orientation} name={`Tabs, ${orientation}`} align="start">
          {(['pill', 'pill-row', 'underline', 'line', 'chip'] as const).map((variant) => (
            <Column key={variant} width={orientation === 'vertical' ? 160 : 280}>
              {sizes.map((size) => (
                <Tabs key={size} variant={variant} size={size} orientation={orientation} defaultValue="activity">
                  <TabsList>
                    <Tab value="activity">Activity</Tab>
                    <Tab value="computer" icon={Laptop}>
                      Computer
                    </Tab>
                    <Tab value="setup" disabled>
                      Setup
                    </Tab>
                  </TabsList>
                  <TabsPanel value="activity" />
                </Tabs>
              ))}
            </Column>
          ))}
        </Samples>
      ))}
      <Samples name="More tabs than fit" align="start">
        <Column width={240}>
          <Tabs variant="underline" defaultValue="0">
            <TabsList>
              {['Overview', 'Subagents', 'Library', 'Automations', 'Apps'].map((name, index) => (
                <Tab key={name} value={String(index)}>
                  {name}
                </Tab>
              ))}
            </TabsList>
          </Tabs>
        </Column>
      </Samples>
    </>
  )
}
