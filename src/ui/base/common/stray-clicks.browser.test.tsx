import { useState } from 'react'
import { expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import { render } from '#ui/base/kit/testing/render.tsx'
import { onFirstClick } from './first-click.ts'

function Folders() {
  const [folders, setFolders] = useState(['one', 'two', 'three'])
  return (
    <>
      {folders.map((folder) => (
        <div key={folder}>
          <button data-one-by-one onClick={onFirstClick(() => setFolders(folders.filter((other) => other !== folder)))}>
            Remove {folder}
          </button>
        </div>
      ))}
    </>
  )
}

test('a double click does nothing to what has come to the same place', async () => {
  render(<Folders />)
  const left = () =>
    page
      .getByRole('button')
      .elements()
      .map(({ textContent }) => textContent)
  await page.getByRole('button', { name: 'Remove one' }).dblClick()
  await expect.poll(left).toEqual(['Remove two', 'Remove three'])
  await page.getByRole('button', { name: 'Remove two' }).click()
  await expect.poll(left).toEqual(['Remove three'])
})

test('whoever goes on clicking removes one thing after the other in the same place', async () => {
  render(<Folders />)
  await page.getByRole('button', { name: 'Remove one' }).tripleClick()
  await expect.element(page.getByRole('button')).toHaveTextContent('Remove three')
})

function Pauses() {
  const [pause, setPause] = useState(1)
  return (
    <button key={pause} onClick={() => setPause(pause + 1)}>
      Approve {pause}
    </button>
  )
}

test('slow hands approve nothing with a double click that they have not seen', async () => {
  render(<Pauses />)
  await page.getByRole('button').dblClick({ delay: 1100 })
  await expect.element(page.getByRole('button')).toHaveTextContent('Approve 2')
})

function Cards() {
  const [card, setCard] = useState(1)
  return (
    <button key={card} data-repeatable onClick={() => setCard(card + 1)}>
      After {card}
    </button>
  )
}

test('a button that is there to be pressed several times in a row can be replaced by the next one', async () => {
  render(<Cards />)
  await page.getByRole('button').tripleClick()
  await expect.element(page.getByRole('button')).toHaveTextContent('After 4')
})

test('a button that is pressed until it is enabled counts the first press after that', async () => {
  const onSave = vi.fn<() => void>()
  const button = (isDisabled: boolean) => (
    <button disabled={isDisabled} onClick={onSave}>
      Save
    </button>
  )
  const { rerender } = render(button(true))
  const save = page.getByRole('button')
  save.element().addEventListener('pointerup', () => setTimeout(() => rerender(button(false))), { once: true })
  await save.dblClick({ force: true, delay: 50 })
  expect(onSave).toHaveBeenCalledOnce()
})

function Store() {
  const [isOpen, setIsOpen] = useState(false)
  return (
    <>
      <button aria-pressed={isOpen} onClick={() => setIsOpen(!isOpen)}>
        Store
      </button>
      {isOpen && <input autoFocus />}
    </>
  )
}

test('a double click on a toggle switches it once, and leaves the focus in what has opened', async () => {
  render(<Store />)
  await page.getByRole('button').dblClick({ delay: 50 })
  await expect.element(page.getByRole('textbox')).toHaveFocus()
})
