import { useState, useSyncExternalStore } from 'react'
import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { createSnapshotStore } from '#shared/snapshot-store.ts'
import { render } from '#ui/base/kit/testing/render.tsx'
import { CommandMenu } from './command-menu.tsx'
import type { CommandGroup } from './commands.ts'
import { useEarlyKeys } from './early-keys.ts'
import { CommandPalette } from './palette.tsx'

const agents = Array.from({ length: 500 }, (_, index) => ({
  id: `a${index}`,
  name: `Agent ${index}`,
  status: 'active',
}))
const ignore = () => undefined

const hasLoaded = createSnapshotStore(true)

function Workspace() {
  const [isOpen, setIsOpen] = useState(false)
  const isThere = useSyncExternalStore(hasLoaded.subscribe, hasLoaded.getSnapshot)
  const earlyKeys = useEarlyKeys(isOpen, isThere, setIsOpen)
  return (
    <>
      <button onClick={() => setIsOpen(true)}>Open</button>
      <textarea aria-label="Composer" onKeyDown={({ key }) => key === 'F2' && setIsOpen(true)} />
      {isThere && (
        <CommandMenu
          earlyKeys={earlyKeys}
          open={isOpen}
          onOpenChange={setIsOpen}
          agents={agents}
          selectedAgent={null}
          conversationId="main"
          threads={[]}
          isSidebarCollapsed={false}
          platform="linux"
          commands={{
            openAgent: (id) => {
              const composer = document.querySelector('textarea')!
              composer.value = id
              composer.focus()
            },
            openThread: ignore,
            toggleSidebar: ignore,
            openSettings: ignore,
          }}
        />
      )}
    </>
  )
}

const field = page.getByRole('combobox', { name: 'Command menu' })
const composer = page.getByRole('textbox', { name: 'Composer' })
const isGone = () => expect.element(field).not.toBeInTheDocument()

test('a few letters and Enter lead to an agent, and what was chosen keeps the focus', async () => {
  render(<Workspace />)
  const opener = page.getByRole('button', { name: 'Open' })
  await userEvent.click(opener)
  await expect.element(field).toHaveFocus()
  await userEvent.keyboard('312 ag')
  await expect.element(page.getByRole('option')).toHaveTextContent('Agent 312')
  await userEvent.keyboard('{Enter}')
  await isGone()
  await expect.element(composer).toHaveValue('a312')
  await expect.element(composer).toHaveFocus()

  await userEvent.click(opener)
  await expect.element(field).toHaveFocus()
  await expect.element(field).toHaveValue('')
  await userEvent.keyboard('nowhere')
  await expect.element(page.getByText('Nothing matches.')).toBeVisible()
  await userEvent.keyboard('{Escape}')
  await isGone()
  await expect.element(opener).toHaveFocus()
})

test('Enter runs what is marked, also when other items come or go above it', async () => {
  const ran: string[] = []
  const group = (id: string, ...labels: string[]): CommandGroup => ({
    id,
    label: id,
    items: labels.map((label) => ({ id: label, label })),
  })
  const palette = (...groups: CommandGroup[]) => (
    <CommandPalette open onOpenChange={ignore} groups={groups} onRun={(id) => ran.push(id)} />
  )
  const marked = page.getByRole('option', { selected: true })
  const actions = group('Actions', 'Hide sidebar', 'Open settings')
  const { rerender } = render(palette(group('Agents', 'Juniper'), actions))
  await expect.element(field).toHaveFocus()
  await userEvent.keyboard('{ArrowDown}')
  await expect.element(marked).toHaveTextContent('Hide sidebar')

  rerender(palette(group('Agents', 'Juniper', 'Ledger'), group('Threads', 'One', 'Two'), actions))
  await expect.element(marked).toHaveTextContent('Hide sidebar')
  await userEvent.keyboard('{Enter}')
  rerender(palette(actions))
  await userEvent.keyboard('{Enter}')
  expect(ran).toEqual(['Hide sidebar', 'Hide sidebar'])

  await userEvent.keyboard('e')
  await expect.element(marked).toHaveTextContent('Hide sidebar')
  await userEvent.keyboard('{ArrowUp}')
  await expect.element(marked).toHaveTextContent('Open settings')
})

test('the command runs before the next key arrives', async () => {
  render(<Workspace />)
  await userEvent.click(page.getByRole('button', { name: 'Open' }))
  await expect.element(field).toHaveFocus()
  field.element().dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', bubbles: true, cancelable: true }))
  expect(document.querySelector('textarea')!.value).toBe('a0')
  expect(document.activeElement).toBe(document.querySelector('textarea'))
})

test('the arrow keys reach what is not drawn at first', async () => {
  render(<Workspace />)
  await userEvent.click(page.getByRole('button', { name: 'Open' }))
  await expect.element(field).toHaveFocus()
  expect(page.getByRole('option').elements()).toHaveLength(40)
  await userEvent.keyboard('{ArrowDown>45/}')
  await userEvent.keyboard('{Enter}')
  await expect.element(composer).toHaveValue('a45')
})

test('what is typed before the menu has loaded counts as if it were there, and goes nowhere else', async () => {
  hasLoaded.set(false)
  render(<Workspace />)
  await userEvent.click(composer)
  await userEvent.keyboard('a{F2}moz{Backspace}{Enter}')
  hasLoaded.set(true)
  // Nothing matches, so the menu waits for more.
  await expect.element(field).toHaveFocus()
  await userEvent.keyboard('ss')
  await expect.element(field).toHaveValue('moss')
  await userEvent.keyboard('{Escape}')
  await isGone()
  await expect.element(composer).toHaveValue('a')

  hasLoaded.set(false)
  await userEvent.keyboard('{F2}312{Enter}')
  hasLoaded.set(true)
  await expect.element(composer).toHaveValue('a312')
  await expect.element(composer).toHaveFocus()
  await isGone()
  await userEvent.keyboard('{F2}')
  await expect.element(field).toHaveValue('')
})
