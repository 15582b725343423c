import { expect, onTestFinished, test } from 'vitest'
import { keepFocusInside } from './keep-focus.ts'

test('a control that is disabled while its work runs gets the focus back, unless it goes away', async () => {
  const pane = document.createElement('div')
  pane.innerHTML = '<ul><li><button>Remove</button></li></ul>'
  document.body.append(pane)
  const end = keepFocusInside(pane)
  onTestFinished(() => {
    end?.()
    pane.remove()
  })
  const [row, button] = [pane.querySelector('li')!, pane.querySelector('button')!]

  button.focus()
  button.disabled = true
  await expect.poll(() => document.activeElement).toBe(row)
  // Whoever leaves the window for a while comes back to the same place.
  row.dispatchEvent(new FocusEvent('blur'))
  button.disabled = false
  await expect.poll(() => document.activeElement).toBe(button)

  button.disabled = true
  await expect.poll(() => document.activeElement).toBe(row)
  row.remove()
  await expect.poll(() => document.activeElement).toBe(pane.querySelector('ul'))
})
