import { useState } from 'react'
import { Button } from '#ui/base/kit/button.tsx'
import {
  Combobox,
  ComboboxEmpty,
  ComboboxInput,
  ComboboxItem,
  ComboboxList,
  ComboboxPopup,
} from '#ui/base/kit/combobox.tsx'
import { iconRegistry } from '#ui/base/kit/icons/registry.ts'
import {
  Menu,
  MenuCheckboxItem,
  MenuContent,
  MenuGroup,
  MenuGroupLabel,
  MenuItem,
  MenuRadioGroup,
  MenuRadioItem,
  MenuSeparator,
  MenuText,
  MenuTrigger,
} from '#ui/base/kit/menu.tsx'
import { Popover, PopoverPopup, PopoverTitle, PopoverTrigger } from '#ui/base/kit/popover.tsx'
import { Select, SelectContent, SelectItem, SelectRoot, SelectTrigger } from '#ui/base/kit/select.tsx'
import { Text } from '#ui/base/kit/text.tsx'
import { Tooltip } from '#ui/base/kit/tooltip.tsx'
import { Column, Samples, useTexts } from '../sample.tsx'

const { Archive, Bell, Cloud, Copy, Cpu, Laptop, PencilLine, Pin, Trash2 } = iconRegistry
const sizes = ['sm', 'md', 'lg'] as const

const models = [
  { value: 'auto', label: 'Automatic' },
  {
    label: 'Fast',
    options: [
      { value: 'small', label: 'Small', description: 'For short answers', icon: Cpu },
      { value: 'medium', label: 'Medium', icon: Laptop },
    ],
  },
  {
    label: 'Thorough',
    options: [
      { value: 'large', label: 'Large', description: 'Takes longer and costs more', icon: Cloud },
      { value: 'off', label: 'Not in your plan', disabled: true },
    ],
  },
]

const cities = ['Aarhus', 'Gothenburg', 'Kiel', 'Malmö', 'Oslo', 'Rostock', 'Trelleborg', 'Turku']

export function PopupSamples() {
  return (
    <>
      <Samples name="Menus">
        <MenuSample density="regular" />
        <MenuSample density="compact" />
      </Samples>
      <Samples name="Selects" align="start">
        {(['field', 'secondary', 'input'] as const).map((variant) => (
          <Column key={variant} width={220}>
            {sizes.map((size) => (
              <Select
                key={size}
                aria-label={variant}
                variant={variant}
                size={size}
                options={models}
                defaultValue="small"
              />
            ))}
            <Select aria-label="Empty" variant={variant} options={models} placeholder={`Choose, ${variant}`} block />
            <Select aria-label="Invalid" variant={variant} options={models} defaultValue="auto" aria-invalid block />
            <Select aria-label="Disabled" variant={variant} options={models} defaultValue="auto" disabled block />
          </Column>
        ))}
        <Column width={220}>
          <Select aria-label="Pill" shape="pill" options={models} defaultValue="auto" />
          <SelectRoot items={cities.map((city) => ({ value: city, label: city }))} defaultValue="Kiel">
            <SelectTrigger aria-label="City" />
            <SelectContent indicator="start" alignItemWithTrigger>
              {cities.map((city) => (
                <SelectItem key={city} value={city}>
                  {city}
                </SelectItem>
              ))}
            </SelectContent>
          </SelectRoot>
          <Select
            aria-label="Long list"
            options={Array.from({ length: 60 }, (_, index) => ({ value: String(index), label: `Row ${index + 1}` }))}
            defaultValue="30"
          />
        </Column>
      </Samples>
      <Samples name="Comboboxes: suggestions, picker" align="start">
        {(['suggestions', 'picker'] as const).map((variant) => (
          <Column key={variant} width={220}>
            <Combobox items={cities}>
              <ComboboxInput
                aria-label={`City, ${variant}`}
                placeholder="Search a city"
                size="sm"
                frame={variant === 'picker' ? 'soft' : 'field'}
              />
              <ComboboxPopup variant={variant}>
                <ComboboxEmpty>No city found</ComboboxEmpty>
                <ComboboxList>
                  {(city: string) => (
                    <ComboboxItem key={city} value={city}>
                      {city}
                    </ComboboxItem>
                  )}
                </ComboboxList>
              </ComboboxPopup>
            </Combobox>
          </Column>
        ))}
      </Samples>
      <PopoverSamples />
      <Samples name="Tooltips">
        <Tooltip content="Copy the link" shortcut="⌘C">
          <Button variant="outline">With shortcut</Button>
        </Tooltip>
        {(['top', 'right', 'bottom', 'left'] as const).map((side) => (
          <Tooltip key={side} content={`On the ${side}`} side={side}>
            <Button variant="outline">{side}</Button>
          </Tooltip>
        ))}
      </Samples>
    </>
  )
}

function MenuSample({ density }: { density: 'regular' | 'compact' }) {
  const texts = useTexts()
  const [pinned, setPinned] = useState(true)
  const [order, setOrder] = useState('name')
  return (
    <Menu>
      <MenuTrigger render={<Button variant="outline" trailingIcon={iconRegistry.ChevronDown} />}>
        Menu, {density}
      </MenuTrigger>
      <MenuContent density={density}>
        <MenuItem icon={PencilLine} shortcut="⌘R">
          Rename {texts.label}
        </MenuItem>
        <MenuItem icon={Copy} shortcut="⇧⌘D">
          Duplicate
        </MenuItem>
        <MenuItem icon={Archive} disabled>
          Archive
        </MenuItem>
        <MenuItem inset>Without an icon</MenuItem>
        <MenuSeparator />
        <MenuCheckboxItem icon={Pin} checked={pinned} onCheckedChange={setPinned}>
          Pinned
        </MenuCheckboxItem>
        <MenuCheckboxItem icon={Bell}>Notify me</MenuCheckboxItem>
        <MenuSeparator />
        <MenuGroup>
          <MenuGroupLabel>Order</MenuGroupLabel>
          <MenuRadioGroup value={order} onValueChange={setOrder}>
            <MenuRadioItem value="name">By name</MenuRadioItem>
            <MenuRadioItem value="date">By date</MenuRadioItem>
          </MenuRadioGroup>
        </MenuGroup>
        <MenuText>Changes apply to you only.</MenuText>
        <MenuSeparator />
        <MenuItem icon={Trash2} tone="danger">
          Delete
        </MenuItem>
      </MenuContent>
    </Menu>
  )
}

function PopoverSamples() {
  const texts = useTexts()
  return (
    <Samples name="Popovers">
      {(['sm', 'md', 'lg'] as const).map((size) => (
        <Popover key={size}>
          <PopoverTrigger render={<Button variant="outline" />}>Size {size}</PopoverTrigger>
          <PopoverPopup size={size} arrow={size === 'md'}>
            <PopoverTitle>{texts.title}</PopoverTitle>
            <Text tone="muted">{texts.sentence}</Text>
          </PopoverPopup>
        </Popover>
      ))}
      {(['page', 'card'] as const).map((fill) => (
        <Popover key={fill}>
          <PopoverTrigger render={<Button variant="outline" />}>Composer, {fill}</PopoverTrigger>
          <PopoverPopup
            variant="composer"
            fill={fill}
            padding={fill === 'card' ? 'lg' : 'md'}
            radius="panel"
            side="top"
          >
            <PopoverTitle variant="label">Model</PopoverTitle>
            <Text>{texts.sentence}</Text>
          </PopoverPopup>
        </Popover>
      ))}
      <Popover>
        <PopoverTrigger render={<Button variant="outline" />}>Tall</PopoverTrigger>
        <PopoverPopup size="panel" tall>
          <PopoverTitle weight="medium">{texts.label}</PopoverTitle>
          <Text tone="muted">{texts.sentence}</Text>
        </PopoverPopup>
      </Popover>
    </Samples>
  )
}
