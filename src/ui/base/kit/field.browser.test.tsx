import { expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { Checkbox } from './checkbox.tsx'
import { Field } from './field.tsx'
import { Input } from './input.tsx'
import { InputGroup, InputGroupAddon, InputGroupButton, InputGroupInput } from './input-group.tsx'
import { iconRegistry } from './icons/registry.ts'
import { Menu, MenuContent, MenuText, MenuTrigger } from './menu.tsx'
import { SegmentedControl } from './segmented-control.tsx'
import { Switch } from './switch.tsx'
import { render } from './testing/render.tsx'
import { Textarea } from './textarea.tsx'

test.each([
  ['switch', Switch],
  ['checkbox', Checkbox],
] as const)('one press anywhere on a card toggles its %s once', async (role, Control) => {
  const onCheckedChange = vi.fn()
  render(
    <Field variant="card" orientation="horizontal" label="Share" description="With your team">
      <Control onCheckedChange={(checked) => onCheckedChange(checked)} />
    </Field>,
  )
  const control = page.getByRole(role, { name: 'Share' })
  for (const target of [page.getByText('Share'), page.getByText('With your team'), control]) {
    onCheckedChange.mockClear()
    await userEvent.click(target)
    expect(onCheckedChange).toHaveBeenCalledOnce()
  }
  await expect.element(control).toBeChecked()
})

test('the label of a field names a segmented control as a whole, and a press on it changes nothing', async () => {
  render(
    <Field label="Scheme">
      <SegmentedControl
        defaultValue="dark"
        options={[
          { value: 'light', label: 'Light' },
          { value: 'dark', label: 'Dark' },
        ]}
      />
    </Field>,
  )
  await userEvent.click(page.getByText('Scheme'))
  await expect.element(page.getByRole('radiogroup', { name: 'Scheme' })).toBeVisible()
  await expect.element(page.getByRole('radio', { name: 'Dark' })).toBeChecked()
  await userEvent.click(page.getByRole('radio', { name: 'Light' }))
  await expect.element(page.getByRole('radio', { name: 'Light' })).toBeChecked()
})

test('an error describes the control and makes it invalid, unless the field says otherwise', async () => {
  const field = (error: string, invalid?: boolean) => (
    <Field label="Name" error={error} invalid={invalid}>
      <Input />
    </Field>
  )
  const { rerender } = render(field('Too long'))
  const input = page.getByRole('textbox', { name: 'Name' })
  await expect.element(input).toHaveAccessibleDescription('Too long')
  await expect.element(input).toBeInvalid()
  rerender(field('Too long', false))
  await expect.element(input).toBeValid()
  rerender(field(''))
  await expect.element(input).toBeValid()
  await expect.element(input).not.toHaveAccessibleDescription()
})

test('a press on the frame of an input group goes to its input, a press on a control inside it does not', async () => {
  render(
    <InputGroup>
      <InputGroupAddon>https://</InputGroupAddon>
      <InputGroupInput aria-label="Address" />
      <InputGroupAddon align="end">
        <Menu>
          <MenuTrigger render={<InputGroupButton label="More" icon={iconRegistry.MoreHorizontal} />} />
          <MenuContent>
            <MenuText>Nothing yet</MenuText>
          </MenuContent>
        </Menu>
      </InputGroupAddon>
    </InputGroup>,
  )
  const input = page.getByRole('textbox', { name: 'Address' })
  await userEvent.click(page.getByText('https://'))
  await expect.element(input).toHaveFocus()

  await userEvent.click(page.getByRole('button', { name: 'More' }))
  await userEvent.click(page.getByText('Nothing yet'))
  await expect.element(input).not.toHaveFocus()
  await expect.element(page.getByText('Nothing yet')).toBeVisible()
})

test('a text area that takes the focus lets the person go on after its text', async () => {
  render(<Textarea aria-label="First message" autoFocus defaultValue="Half a" />)
  await userEvent.keyboard(' thought')
  await expect.element(page.getByRole('textbox')).toHaveValue('Half a thought')
})
