import { useState } from 'react'
import { createRoot, type Root } from 'react-dom/client'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { type Locator, page, userEvent } from 'vitest/browser'
import '../../../styles.css'
import { appearanceStore } from '../page-appearance.ts'
import { AppearanceDialog } from './appearance-dialog.tsx'

function Screen() {
  const [open, setOpen] = useState(false)
  return (
    <>
      <button onClick={() => setOpen(true)}>Open</button>
      <AppearanceDialog open={open} onOpenChange={setOpen} />
    </>
  )
}

let root: Root
const theme = () => appearanceStore.getSnapshot().settings.theme
const field = (name: string) => page.getByRole('textbox', { name, exact: true })

async function tabTo(target: Locator) {
  for (let presses = 0; presses < 40; presses++) {
    if (document.activeElement === target.element()) return
    await userEvent.keyboard('{Tab}')
  }
  throw new Error(`The keyboard does not reach ${target.selector}`)
}

beforeEach(async () => {
  for (const { id } of appearanceStore.getSnapshot().settings.saved) appearanceStore.removeTheme(id)
  appearanceStore.reset()
  root = createRoot(document.body.appendChild(document.createElement('div')))
  root.render(<Screen />)
  await expect.element(page.getByText('Open')).toBeVisible()
  page.getByText('Open').element().focus()
  await userEvent.keyboard('{Enter}')
  await expect.element(page.getByRole('dialog', { name: 'Appearance' })).toBeVisible()
})
afterEach(() => root.unmount())

test('everything can be done by keyboard alone', async () => {
  await tabTo(page.getByRole('radio', { name: 'System' }))
  await userEvent.keyboard('{ArrowRight}{ArrowRight}')
  expect(appearanceStore.getSnapshot().settings.mode).toBe('dark')
  expect(getComputedStyle(page.getByRole('dialog').element()).colorScheme).toBe('dark')
  await expect.element(page.getByRole('radio', { name: 'Dark palette' })).toBeChecked()

  await tabTo(page.getByRole('button', { name: 'Quillmar', exact: true }))
  await userEvent.keyboard('{ArrowRight}{ArrowRight} ')
  expect(theme().name).toBe('Rosé Pine')
  await userEvent.keyboard(' ')
  await expect.element(page.getByRole('button', { name: 'Rosé Pine' })).toHaveAttribute('aria-pressed', 'true')

  await tabTo(field('Accent'))
  await userEvent.keyboard('{Control>}a{/Control}#7aa2f{Tab}')
  await expect.element(field('Accent')).toBeInvalid()
  await expect.element(field('Accent')).toHaveAccessibleDescription('Use a hex colour, such as #7aa2f7.')
  expect(theme().name).toBe('Rosé Pine')
  await userEvent.keyboard('{Shift>}{Tab}{/Shift}{End}7{Tab}')
  await expect.element(field('Accent')).toBeValid()
  expect(theme()).toMatchObject({ id: 'custom', dark: { accent: '#7aa2f7' }, light: { accent: '#b4637a' } })

  await tabTo(page.getByRole('switch', { name: 'Translucent sidebar' }))
  await userEvent.keyboard(' ')
  expect(appearanceStore.getSnapshot().settings.translucent).toBe(false)

  await userEvent.keyboard('{Tab}  ')
  await expect.element(page.getByRole('button', { name: 'Save theme' })).toBeDisabled()
  await userEvent.keyboard('Night{Enter}')
  await expect.element(field('Save as a theme')).toHaveValue('')
  await expect.element(page.getByRole('button', { name: 'Night', exact: true })).toHaveAttribute('aria-pressed', 'true')

  await tabTo(page.getByRole('button', { name: 'Rosé Pine' }))
  await userEvent.keyboard('{ArrowLeft} ')
  await tabTo(page.getByRole('button', { name: 'Delete Night' }))
  await userEvent.keyboard('{Enter}')
  await expect.element(page.getByText('Your themes')).not.toBeInTheDocument()
  expect(theme().name).toBe('Plain')
  expect(page.getByRole('dialog').element().contains(document.activeElement)).toBe(true)

  await userEvent.keyboard('{Escape}')
  await expect.element(page.getByRole('dialog')).not.toBeInTheDocument()
  expect(document.activeElement).toBe(page.getByText('Open').element())
})

test('a colour that was being typed gives way to the next theme', async () => {
  await userEvent.fill(field('Background'), '#12')
  await userEvent.click(page.getByRole('button', { name: 'Catppuccin' }))
  await expect.element(field('Background')).toHaveValue('#eff1f5')
  await expect.element(field('Background')).toBeValid()
  await userEvent.click(page.getByRole('button', { name: 'Quillmar', exact: true }))
  await expect.element(field('Background')).toHaveValue('#fafafa')
})

test('in a colour field Enter applies what was typed, and Escape takes it back', async () => {
  await userEvent.fill(field('Accent'), '#12345')
  await userEvent.keyboard('{Escape}')
  await expect.element(field('Accent')).toHaveValue('#f1f93b')
  await userEvent.fill(field('Accent'), '#123456')
  await userEvent.keyboard('{Enter}')
  expect(theme().light.accent).toBe('#123456')
  await userEvent.fill(field('Accent'), '#abcdef')
  await userEvent.keyboard('{Escape}')
  await expect.element(field('Accent')).toHaveValue('#123456')
  await userEvent.keyboard('{Escape}')
  await expect.element(page.getByRole('dialog')).not.toBeInTheDocument()
  expect(theme().light.accent).toBe('#123456')
})

test('a colour that is dragged is taken once a frame', async () => {
  const picker = page.getByLabelText('Choose accent colour').element() as HTMLInputElement
  const setValue = Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, 'value')!.set!
  let changes = 0
  const unsubscribe = appearanceStore.subscribe(() => changes++)
  for (const color of ['#111111', '#222222', '#333333']) {
    setValue.call(picker, color)
    picker.dispatchEvent(new Event('input', { bubbles: true }))
    expect(picker.value).toBe(color)
  }
  await expect.poll(() => theme().light.accent).toBe('#333333')
  unsubscribe()
  expect(changes).toBe(1)
})

test('what goes wrong is said in the dialog', async () => {
  const warning = page.getByText(/colours have low contrast/)
  await expect.element(warning).not.toBeInTheDocument()
  await userEvent.fill(field('Text'), 'fafafa')
  await userEvent.keyboard('{Tab}')
  await expect.element(warning).toBeVisible()

  for (let count = 0; count < 40; count++) appearanceStore.saveTheme(`Theme ${count}`)
  await userEvent.fill(field('Save as a theme'), 'One more')
  await userEvent.keyboard('{Enter}')
  await expect.element(page.getByRole('alert')).toHaveTextContent('Remove a saved theme before adding another.')
  await expect.element(field('Save as a theme')).toHaveValue('One more')
})
