import { useState } from 'react'
import { expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { Select } from './select.tsx'
import { render } from './testing/render.tsx'

test('without a value from outside it keeps the choice itself', async () => {
  render(<Select aria-label="Model" options={[{ value: 'small', label: 'Small' }]} value={undefined} />)
  const trigger = page.getByRole('combobox', { name: 'Model' })
  await userEvent.click(trigger)
  await userEvent.click(page.getByRole('option', { name: 'Small' }))
  await expect.element(trigger).toHaveTextContent('Small')
})

function SavedAtOnce() {
  const [isSaving, setIsSaving] = useState(false)
  return (
    <Select
      aria-label="Model"
      options={[{ value: 'small', label: 'Small' }]}
      disabled={isSaving}
      onValueChange={() => setIsSaving(true)}
    />
  )
}

test('it has the focus after a choice, also when that disables it', async () => {
  render(<SavedAtOnce />)
  const trigger = page.getByRole('combobox', { name: 'Model' })
  await userEvent.click(trigger)
  await userEvent.click(page.getByRole('option', { name: 'Small' }))
  await expect.element(trigger).toHaveAttribute('aria-disabled', 'true')
  await expect.element(trigger).toHaveFocus()
})

test('a value that is no longer offered shows the placeholder, and another can be chosen', async () => {
  const onValueChange = vi.fn()
  const models = [
    { value: 'small', label: 'Small' },
    { label: 'Larger', options: [{ value: 'large', label: 'Large', description: 'Takes longer' }] },
  ]
  const select = (value: string) => (
    <Select
      aria-label="Model"
      options={models}
      value={value}
      placeholder="Choose a model"
      onValueChange={onValueChange}
    />
  )
  const { rerender } = render(select('retired'))
  const trigger = page.getByRole('combobox', { name: 'Model' })
  await expect.element(trigger).toHaveTextContent('Choose a model')

  await userEvent.click(trigger)
  await userEvent.click(page.getByRole('option', { name: /^Large/ }))
  expect(onValueChange.mock.calls.map(([value]) => value)).toEqual(['large'])

  rerender(select('large'))
  await expect.element(trigger).toHaveTextContent('Large')
})
