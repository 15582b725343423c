import { expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import type { DesktopBridge } from '#bridge/operations.ts'
import type { BrowserPageState } from '#bridge/records.ts'
import { render } from '#ui/base/kit/testing/render.tsx'

const listeners = new Set<(state: BrowserPageState) => void>()
const browser = {
  mount: vi.fn(async () => undefined),
  bounds: vi.fn(async () => undefined),
  navigate: vi.fn(async () => undefined),
  command: vi.fn(async () => undefined),
  close: vi.fn(async () => undefined),
  subscribe(listener: (state: BrowserPageState) => void) {
    listeners.add(listener)
    return () => void listeners.delete(listener)
  },
}
globalThis.quillmar = { browser } as unknown as DesktopBridge
const { LocalPage } = await import('./local-page.tsx')

const blank = { title: '', loading: false, canGoBack: false, canGoForward: false, error: null }
const report = (id: string, state: object) =>
  listeners.forEach((listener) => listener({ id, page: { ...blank, url: '', ...state } }))

test('an empty tab opens what is typed, and follows its page until it goes', async () => {
  const { rerender } = render(
    <div style={{ display: 'flex', width: 600, height: 400 }}>
      <LocalPage id="a" generation={1} initialUrl="" onPage={() => undefined} renderHome={() => 'Home'} />
    </div>,
  )
  const address = page.getByRole('textbox', { name: 'Browser address' })
  await expect.element(page.getByText('Home')).toBeVisible()
  await address.fill('two words')
  await userEvent.keyboard('{Enter}')
  await expect.element(page.getByRole('alert')).toHaveTextContent('Enter a website address, such as example.com.')
  expect(browser.mount).not.toHaveBeenCalled()
  await expect.element(address).toHaveFocus()

  await address.fill('localhost:3000/a')
  await userEvent.keyboard('{Enter}')
  const url = 'https://localhost:3000/a'
  await expect.poll(() => browser.mount.mock.calls).toHaveLength(1)
  expect(browser.mount).toHaveBeenCalledWith(
    expect.objectContaining({ id: 'a', generation: 1, url, bounds: expect.objectContaining({ width: 584 }) }),
  )
  await expect.element(page.getByText('Home')).not.toBeInTheDocument()
  await expect.element(address).not.toHaveFocus()
  expect(browser.command).toHaveBeenLastCalledWith({ id: 'a', generation: 1, command: 'focus' })
  await page.getByRole('button', { name: 'Stop loading' }).click()
  expect(browser.command).toHaveBeenCalledWith({ id: 'a', generation: 1, command: 'stop' })

  report('b', { url: 'https://other.example/' })
  report('a', { url, error: 'This page could not be loaded.' })
  await expect.element(page.getByRole('alert')).toHaveTextContent('This page could not be loaded.')
  await address.fill('half typ')
  report('a', { url, title: 'A' })
  await expect.element(address).toHaveValue('half typ')
  report('a', { url: `${url}/b` })
  await expect.element(address).toHaveValue(`${url}/b`)
  report('a', { url })
  await expect.element(address).toHaveValue(url)

  rerender(null)
  expect(browser.close).toHaveBeenCalledWith({ id: 'a', generation: 1 })
  expect(listeners.size).toBe(0)
})

test('a page whose browser did not start is opened by reloading it', async () => {
  browser.mount.mockReset().mockRejectedValueOnce(new Error('The browser for web pages did not start.'))
  const url = 'https://tern.example/'
  render(<LocalPage id="c" generation={1} initialUrl={url} onPage={() => undefined} renderHome={() => 'Home'} />)
  await expect.element(page.getByRole('alert')).toHaveTextContent('The browser for web pages did not start.')
  await page.getByRole('button', { name: 'Reload page' }).click()
  expect(browser.mount).toHaveBeenCalledTimes(2)
  expect(browser.mount).toHaveBeenLastCalledWith(expect.objectContaining({ id: 'c', url }))
  await expect.element(page.getByRole('alert')).not.toBeInTheDocument()
})
