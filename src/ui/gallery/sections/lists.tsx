import { Avatar } from '#ui/base/kit/avatar.tsx'
import { Button } from '#ui/base/kit/button.tsx'
import { CollapsibleChevron, CollapsiblePanel, CollapsibleRoot, CollapsibleTrigger } from '#ui/base/kit/collapsible.tsx'
import { Icon } from '#ui/base/kit/icon.tsx'
import { iconRegistry } from '#ui/base/kit/icons/registry.ts'
import { Inline } from '#ui/base/kit/layout.tsx'
import { Link } from '#ui/base/kit/link.tsx'
import { ListItem, type ListItemProps } from '#ui/base/kit/list-item.tsx'
import { Select } from '#ui/base/kit/select.tsx'
import { SettingsList, SettingsRow, SettingsSection } from '#ui/base/kit/settings-layout.tsx'
import { Switch } from '#ui/base/kit/switch.tsx'
import { Text } from '#ui/base/kit/text.tsx'
import { Column, Samples, useTexts } from '../sample.tsx'

const densities = ['dense', 'menu', 'compact', 'roster', 'comfortable', 'panel', 'option', 'card'] as const

export function ListSamples() {
  const texts = useTexts()
  const row: ListItemProps = {
    leading: <Avatar name="Ledger" size="sm" />,
    title: texts.title,
    description: texts.sentence,
    trailing: <Icon icon={iconRegistry.ChevronRight} size="sm" />,
  }
  return (
    <>
      <Samples name="Rows: plain, selected, disabled" align="start">
        {densities.map((density) => (
          <Column key={density} width={280}>
            <Text size="sm" tone="muted">
              {density}
            </Text>
            <div>
              <ListItem density={density} {...row} />
              <ListItem density={density} {...row} selected />
              <ListItem density={density} {...row} disabled />
            </div>
          </Column>
        ))}
      </Samples>
      <Samples name="Outlined, pressed, in a pane, several lines, not interactive, collapsed" align="start">
        <Column width={280}>
          <ListItem variant="outline" {...row} />
          <ListItem variant="outline" {...row} pressed />
          <ListItem variant="outline" {...row} pressed pressedTone="info" />
          <ListItem variant="outline" density="card" {...row} descriptionLines={2} />
        </Column>
        <Column width={280}>
          <div className="rounded-xl bg-surface p-2">
            <ListItem variant="pane" {...row} />
            <ListItem variant="pane" {...row} selected />
          </div>
          <ListItem {...row} interactive={false} descriptionLines={3} details={<Text size="sm">A detail below</Text>} />
          <Inline gap="md">
            <div className="w-13">
              <ListItem density="roster" {...row} collapsed selected />
            </div>
            <div className="w-13">
              <ListItem density="roster" {...row} collapsed />
            </div>
          </Inline>
        </Column>
      </Samples>
      <Samples name="Settings" align="start">
        <Column width={560}>
          <SettingsSection title="Notifications" action={<Button size="sm">Test</Button>}>
            <SettingsRow title="When an agent asks" description={texts.sentence} htmlFor="gallery-ask">
              <Switch id="gallery-ask" defaultChecked />
            </SettingsRow>
            <>
              <SettingsRow title="Sound">
                <Select
                  aria-label="Sound"
                  size="sm"
                  options={[
                    { value: 'soft', label: 'Soft' },
                    { value: 'none', label: 'None' },
                  ]}
                  defaultValue="soft"
                />
              </SettingsRow>
              <SettingsRow leading={<Icon icon={iconRegistry.Mail} tone="muted" />} title="By email">
                <Button size="sm" variant="outline">
                  Change
                </Button>
              </SettingsRow>
            </>
          </SettingsSection>
        </Column>
        <Column width={280}>
          <SettingsList as="ul" density="compact">
            <SettingsRow title="Compact" />
            <SettingsRow title="List" />
          </SettingsList>
        </Column>
      </Samples>
      <Samples name="Disclosures" align="start">
        {(['row', 'inline', 'item'] as const).map((variant) => (
          <Column key={variant} width={240}>
            <CollapsibleRoot defaultOpen={variant === 'row'}>
              <CollapsibleTrigger variant={variant} chevron>
                Trigger, {variant}
              </CollapsibleTrigger>
              <CollapsiblePanel timing={variant === 'inline' ? 'transcript' : 'default'}>
                <Text as="p" tone="muted" className="px-2 py-1">
                  {texts.sentence}
                </Text>
              </CollapsiblePanel>
            </CollapsibleRoot>
          </Column>
        ))}
        <Column width={240}>
          <CollapsibleRoot>
            <CollapsibleTrigger variant="plain" className="flex items-center gap-2">
              Plain <CollapsibleChevron />
            </CollapsibleTrigger>
            <CollapsiblePanel surface="pane" timing="pane">
              <Text as="p" className="p-3">
                {texts.sentence}
              </Text>
            </CollapsiblePanel>
          </CollapsibleRoot>
        </Column>
      </Samples>
      <Samples name="Links">
        {(['default', 'muted', 'info', 'inherit'] as const).map((tone) => (
          <Link key={tone} href="#lists" tone={tone}>
            {tone}
          </Link>
        ))}
        <Link href="#lists" underline="hover" size="sm">
          underlined on hover
        </Link>
        <Link href="https://example.com" external>
          outside
        </Link>
      </Samples>
    </>
  )
}
