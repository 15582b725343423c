import { type ReactNode, useState } from 'react'
import { expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { Button } from './button.tsx'
import { Dialog, DialogBody, DialogClose, DialogContent, DialogFooter, DialogTitle, DialogTrigger } from './dialog.tsx'
import { Input } from './input.tsx'
import { ListItem } from './list-item.tsx'
import { Menu, MenuContent, MenuItem, MenuTrigger } from './menu.tsx'
import { Popover, PopoverPopup, PopoverTrigger } from './popover.tsx'
import { Select } from './select.tsx'
import { render } from './testing/render.tsx'
import { Tooltip } from './tooltip.tsx'

function NestedDialogs() {
  return (
    <Dialog>
      <DialogTrigger render={<Button />}>Open outer</DialogTrigger>
      <DialogContent>
        <DialogTitle>Outer</DialogTitle>
        <Dialog>
          <DialogTrigger render={<Button />}>Open inner</DialogTrigger>
          <DialogContent backdrop="always">
            <DialogTitle>Inner</DialogTitle>
            <Select aria-label="Model" options={[{ value: 'a', label: 'Option A' }]} placeholder="Choose" />
            <Menu>
              <MenuTrigger render={<Button />}>Actions</MenuTrigger>
              <MenuContent>
                <MenuItem>Rename</MenuItem>
              </MenuContent>
            </Menu>
            <Tooltip content="More about this" delay={0}>
              <Button>Help</Button>
            </Tooltip>
          </DialogContent>
        </Dialog>
      </DialogContent>
    </Dialog>
  )
}

/** Whether the middle of the element is what a press there would reach. */
function isOnTop(element: Element) {
  const { left, top, width, height } = element.getBoundingClientRect()
  const hit = document.elementFromPoint(left + width / 2, top + height / 2)
  return hit !== null && element.contains(hit)
}

test('Escape closes only the topmost of nested dialogs and popups, and focus returns to what opened it', async () => {
  render(<NestedDialogs />)
  const outer = page.getByRole('dialog', { name: 'Outer' })
  const inner = page.getByRole('dialog', { name: 'Inner' })
  await userEvent.click(page.getByRole('button', { name: 'Open outer' }))
  await userEvent.click(page.getByRole('button', { name: 'Open inner' }))
  await expect.element(inner).toBeVisible()

  const popups = [
    { trigger: page.getByRole('combobox', { name: 'Model' }), popup: page.getByRole('option', { name: 'Option A' }) },
    { trigger: page.getByRole('button', { name: 'Actions' }), popup: page.getByRole('menuitem', { name: 'Rename' }) },
  ]
  for (const { trigger, popup } of popups) {
    await userEvent.click(trigger)
    await expect.element(popup).toBeVisible()
    await expect.poll(() => isOnTop(popup.element())).toBe(true)
    await userEvent.keyboard('{Escape}')
    await expect.element(popup).not.toBeInTheDocument()
    await expect.element(trigger).toHaveFocus()
    await expect.element(inner).toBeVisible()
  }

  const tooltip = page.getByText('More about this')
  await userEvent.hover(page.getByRole('button', { name: 'Help' }))
  await expect.element(tooltip).toBeVisible()
  await userEvent.keyboard('{Escape}')
  await expect.element(tooltip).not.toBeInTheDocument()
  await expect.element(inner).toBeVisible()

  await userEvent.keyboard('{Escape}')
  await expect.element(inner).not.toBeInTheDocument()
  await expect.element(outer).toBeVisible()
  await expect.element(page.getByRole('button', { name: 'Open inner' })).toHaveFocus()

  await userEvent.keyboard('{Escape}')
  await expect.element(outer).not.toBeInTheDocument()
  await expect.element(page.getByRole('button', { name: 'Open outer' })).toHaveFocus()
}, 60_000)

function Editor() {
  const [open, setOpen] = useState(false)
  return (
    <>
      <div contentEditable role="textbox" aria-label="Message" onKeyDown={({ key }) => key === 'F2' && setOpen(true)} />
      <Dialog open={open} onOpenChange={setOpen}>
        <DialogContent>
          <Input disabled aria-label="Team" />
          <Input aria-label="Name" />
        </DialogContent>
      </Dialog>
    </>
  )
}

test('every key goes where it belongs, although no frame is drawn', async () => {
  render(<Editor />)
  const message = page.getByRole('textbox', { name: 'Message' }).element()
  const frames = vi.spyOn(window, 'requestAnimationFrame').mockReturnValue(0)
  try {
    message.focus()
    await userEvent.keyboard('Hello{F2}Ada')
    const name = page.getByRole('textbox', { name: 'Name' }).element()
    const close = page.getByRole('button', { name: 'Close' }).element()
    expect(name).toHaveValue('Ada')
    for (const [key, reached] of [
      ['{Tab}', close],
      ['{Tab}', name],
      ['{Shift>}{Tab}{/Shift}', close],
    ] as const) {
      await userEvent.keyboard(key)
      expect(document.activeElement).toBe(reached)
    }
    await userEvent.keyboard('{Escape}!')
    expect(message).toHaveTextContent('Hello!')
  } finally {
    frames.mockRestore()
  }
})

test('after a press beside a dialog that stays open, Tab reaches nothing behind it', async () => {
  render(
    <>
      <Button>Behind</Button>
      <Dialog open>
        <DialogContent>
          <Input aria-label="Name" />
        </DialogContent>
      </Dialog>
    </>,
  )
  for (const [key, reached] of [
    ['{Shift>}{Tab}{/Shift}', page.getByRole('button', { name: 'Close' })],
    ['{Tab}', page.getByRole('textbox', { name: 'Name' })],
  ] as const) {
    await userEvent.click(document.documentElement, { position: { x: 5, y: 5 }, force: true })
    await expect.poll(() => document.activeElement).toBe(document.body)
    await userEvent.keyboard(key)
    await expect.element(reached).toHaveFocus()
  }
})

function DialogBehindButton({ children }: { children: ReactNode }) {
  const [open, setOpen] = useState(false)
  return (
    <>
      <Button className="fixed inset-0 m-auto" onClick={() => setOpen(true)}>
        Open
      </Button>
      <Dialog open={open} onOpenChange={setOpen}>
        <DialogContent className="mt-auto">{children}</DialogContent>
      </Dialog>
    </>
  )
}

test.for([
  ['closes it again', 'h-control-md'],
  ['presses a button in it', 'h-dvh'],
])('of a double click that opens a dialog, the second one never %s', async ([, height]) => {
  const onPress = vi.fn<() => void>()
  render(
    <DialogBehindButton>
      <Input autoFocus aria-label="Name" />
      <Button className={height} onClick={onPress}>
        Delete
      </Button>
    </DialogBehindButton>,
  )
  await page.getByRole('button', { name: 'Open' }).dblClick({ delay: 100 })
  await expect.element(page.getByRole('textbox', { name: 'Name' })).toHaveFocus()
  expect(onPress).not.toHaveBeenCalled()
  await page.getByRole('button', { name: 'Delete' }).click()
  expect(onPress).toHaveBeenCalledOnce()
})

test('of a double click that closes a dialog, the second one presses nothing behind it', async () => {
  const onPress = vi.fn<() => void>()
  render(
    <>
      <Button className="fixed inset-0 h-dvh" onClick={onPress}>
        Behind
      </Button>
      <Dialog defaultOpen>
        <DialogContent showClose={false}>
          <DialogClose render={<Button />}>Done</DialogClose>
        </DialogContent>
      </Dialog>
    </>,
  )
  await page.getByRole('button', { name: 'Done' }).dblClick({ delay: 300 })
  await expect.element(page.getByRole('dialog')).not.toBeInTheDocument()
  const behind = page.getByRole('button', { name: 'Behind' })
  expect(onPress).not.toHaveBeenCalled()
  await behind.click()
  expect(onPress).toHaveBeenCalledOnce()
})

test('a double click opens a popup, and does not close it again', async () => {
  render(
    <>
      <Menu>
        <MenuTrigger render={<Button />}>Actions</MenuTrigger>
        <MenuContent>
          <MenuItem>Rename</MenuItem>
        </MenuContent>
      </Menu>
      <Popover>
        <PopoverTrigger render={<Button />}>Details</PopoverTrigger>
        <PopoverPopup>Made today</PopoverPopup>
      </Popover>
      <Select aria-label="Model" options={[{ value: 'a', label: 'Option A' }]} />
    </>,
  )
  for (const trigger of [
    page.getByRole('button', { name: 'Actions' }),
    page.getByRole('button', { name: 'Details' }),
    page.getByRole('combobox', { name: 'Model' }),
  ]) {
    await trigger.dblClick({ delay: 100 })
    expect(trigger.element()).toHaveAttribute('aria-expanded', 'true')
    await userEvent.keyboard('{Escape}')
    await expect.element(trigger).toHaveAttribute('aria-expanded', 'false')
  }
})

function Threads() {
  const [open, setOpen] = useState(false)
  return (
    <Popover open={open} onOpenChange={setOpen}>
      <PopoverTrigger render={<Button />}>Threads</PopoverTrigger>
      <PopoverPopup>
        <ListItem title="Release notes" onClick={() => setOpen(false)} />
      </PopoverPopup>
    </Popover>
  )
}

test('a double click on what a popup offers presses nothing behind it', async () => {
  const onPress = vi.fn<() => void>()
  const onRename = vi.fn<() => void>()
  render(
    <>
      <Button className="fixed inset-0 h-dvh" onClick={onPress}>
        Behind
      </Button>
      <div className="relative">
        <Menu>
          <MenuTrigger render={<Button />}>Actions</MenuTrigger>
          <MenuContent>
            <MenuItem onClick={onRename}>Rename</MenuItem>
          </MenuContent>
        </Menu>
        <Select aria-label="Model" options={[{ value: 'a', label: 'Option A' }]} />
        <Threads />
      </div>
    </>,
  )
  await page.getByRole('button', { name: 'Threads' }).click()
  await page.getByRole('button', { name: 'Release notes' }).dblClick({ delay: 100 })
  expect(onPress).not.toHaveBeenCalled()
  await page.getByRole('button', { name: 'Actions' }).click()
  await page.getByRole('menuitem', { name: 'Rename' }).dblClick({ delay: 100 })
  await page.getByRole('combobox', { name: 'Model' }).click()
  await page.getByRole('option', { name: 'Option A' }).dblClick({ delay: 100 })
  await expect.element(page.getByRole('combobox', { name: 'Model' })).toHaveTextContent('Option A')
  expect(onRename).toHaveBeenCalledOnce()
  expect(onPress).not.toHaveBeenCalled()
})

function MenuWithDialog() {
  const [open, setOpen] = useState(false)
  return (
    <>
      <Menu>
        <MenuTrigger render={<Button />}>Account</MenuTrigger>
        <MenuContent>
          <MenuItem onClick={() => setOpen(true)}>Appearance</MenuItem>
        </MenuContent>
      </Menu>
      <Dialog open={open} onOpenChange={setOpen}>
        <DialogContent>
          <Input autoFocus aria-label="Name" />
        </DialogContent>
      </Dialog>
    </>
  )
}

test('a dialog that a menu has opened gives the focus back to the menu’s button at once', async () => {
  render(<MenuWithDialog />)
  const account = page.getByRole('button', { name: 'Account' })
  await userEvent.click(account)
  await userEvent.click(page.getByRole('menuitem', { name: 'Appearance' }))
  await expect.element(page.getByRole('menu')).not.toBeInTheDocument()
  await expect.element(page.getByRole('textbox', { name: 'Name' })).toHaveFocus()
  await userEvent.keyboard('{Escape}')
  expect(document.activeElement).toBe(account.element())
})

test.for(['sections', 'inset'] as const)(
  'what is too much for a dialog in %s scrolls between its ends',
  async (layout) => {
    render(
      <Dialog open>
        <DialogContent layout={layout}>
          <DialogTitle>Agents</DialogTitle>
          <DialogBody data-testid="body">
            {Array.from({ length: 60 }, (_, index) => (
              <ListItem key={index} title={`Agent ${index}`} />
            ))}
          </DialogBody>
          <DialogFooter>
            <Button>Done</Button>
          </DialogFooter>
        </DialogContent>
      </Dialog>,
    )
    const row = page.getByRole('button', { name: 'Agent 59' })
    await expect.element(row).toBeVisible()
    const body = page.getByTestId('body').element()
    expect(body.clientHeight).toBeLessThan(innerHeight)
    expect(row.element().scrollHeight).toBeLessThanOrEqual(row.element().clientHeight)
    body.scrollTo({ top: body.scrollHeight, behavior: 'instant' })
    await expect.poll(() => isOnTop(row.element())).toBe(true)
    await expect.poll(() => isOnTop(page.getByRole('button', { name: 'Done' }).element())).toBe(true)
  },
)
