import { afterEach, expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { Avatar } from './avatar.tsx'
import { Button, IconButton } from './button.tsx'
import { ErrorBoundary } from './error-boundary.tsx'
import { Plus } from './icons/registry.ts'
import { PreviewIcon } from './preview-icon.tsx'
import { Skeleton } from './skeleton.tsx'
import { Surface } from './surface.tsx'
import { render } from './testing/render.tsx'

afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
  document.documentElement.classList.remove('dark')
})

test('a busy button keeps its looks and the keyboard, but does nothing', async () => {
  const press = vi.fn()
  const { rerender } = render(<Button onClick={press}>Save</Button>)
  const button = page.getByRole('button', { name: 'Save' })
  await userEvent.tab()
  rerender(
    <Button busy onClick={press}>
      Save
    </Button>,
  )
  await userEvent.keyboard('{Enter} ')
  await button.click({ force: true })
  expect(press).not.toHaveBeenCalled()
  await expect.element(button).toHaveFocus()
  await expect.element(button).toHaveAttribute('aria-busy', 'true')
  await expect.element(button).toHaveStyle({ opacity: '1', cursor: 'wait' })
})

test('the caller has the last word, in both schemes', async () => {
  render(
    <Button variant="outline" size="compact" icon={Plus} className="bg-brand text-ui-lg">
      Add
    </Button>,
  )
  const button = page.getByRole('button', { name: 'Add' })
  const look = { backgroundColor: 'rgb(241, 249, 59)', fontSize: '16px', paddingLeft: '6px', paddingRight: '10px' }
  await expect.element(button).toHaveStyle(look)
  document.documentElement.classList.add('dark')
  await expect.element(button).toHaveStyle(look)
})

test('the colours follow the chosen scheme, not the system', async () => {
  render(<Surface tone="canvas">Canvas</Surface>)
  const surface = page.getByText('Canvas')
  const fill = () => getComputedStyle(surface.element()).backgroundColor
  const light = fill()
  document.documentElement.classList.add('dark')
  expect(matchMedia('(prefers-color-scheme: dark)').matches).toBe(false)
  expect(fill()).not.toBe(light)
  await expect.element(surface).toHaveStyle({ backgroundColor: 'rgb(23, 23, 23)', color: 'rgb(238, 238, 238)' })
})

test('an icon button is named by its label and takes an element as it is', async () => {
  render(<IconButton label="Menu" icon={<b data-testid="own">=</b>} pressed />)
  const button = page.getByRole('button', { name: 'Menu', pressed: true })
  await expect.element(button).toHaveAttribute('title', 'Menu')
  await expect.element(page.getByTestId('own')).toHaveTextContent('=')
})

test('a failed view reopens', async () => {
  const log = vi.spyOn(console, 'error').mockImplementation(() => {})
  let broken = true
  const View = () => {
    if (broken) throw new Error('no data')
    return <p>Here again</p>
  }
  render(
    <ErrorBoundary>
      <View />
    </ErrorBoundary>,
  )
  await expect.element(page.getByRole('alert').getByText('This panel couldn’t open')).toBeVisible()
  expect(log).toHaveBeenCalledWith('Quillmar view failed', expect.any(Error), expect.stringContaining('View'))
  await expect.element(page.getByRole('button', { name: 'Try again' })).toHaveFocus()
  expect(page.getByRole('button').elements()).toHaveLength(1)
  broken = false
  await userEvent.keyboard('{Enter}')
  await expect.element(page.getByText('Here again')).toBeVisible()
})

test('a preview icon that never loads is asked for four times', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  const image = vi.spyOn(window, 'Image')
  render(<PreviewIcon src="data:image/png,broken" fallback="?" />)
  for (const [index, delay] of [2000, 4000, 8000].entries()) {
    await nextFrames()
    vi.advanceTimersByTime(delay - 1)
    await nextFrames()
    expect(image).toHaveBeenCalledTimes(index + 1)
    vi.advanceTimersByTime(1)
  }
  await nextFrames()
  vi.advanceTimersByTime(60_000)
  await nextFrames()
  expect(image).toHaveBeenCalledTimes(4)
  await expect.element(page.getByText('?')).toBeVisible()
})

async function nextFrames() {
  for (let frame = 0; frame < 4; frame += 1) await new Promise(requestAnimationFrame)
}

test.each([
  ['Ada King Lovelace', 'md', 'AL'],
  ['Ada King Lovelace', 'xs', 'A'],
  ['juniper', 'md', 'JU'],
  ['👩‍💻 Lab', 'md', '👩‍💻L'],
] as const)('the initials of %s at size %s', async (name, size, initials) => {
  render(<Avatar name={name} size={size} />)
  await expect.element(page.getByRole('img', { name })).toHaveTextContent(initials)
})

test('a skeleton circle needs one length only', () => {
  const { container } = render(<Skeleton shape="circle" height={16} />)
  const { width, height } = (container.firstElementChild as Element).getBoundingClientRect()
  expect([width, height]).toEqual([16, 16])
})
