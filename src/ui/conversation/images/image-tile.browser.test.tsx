import { expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from '#ui/base/kit/testing/render.tsx'
import { AgentMessageAttachments, AgentMessageImages } from './attachments.tsx'
import { acquireImage } from './image-cache.ts'

const pixel = Uint8Array.fromBase64('R0lGODlhAQABAIAAAAAAAP///yH5BAEAAAAALAAAAAABAAEAAAIBRAA7')
const picture = () => new Blob([pixel], { type: 'image/gif' })
const message = { id: 'm1', images: [{ index: 0, filename: 'pier.gif', mime_type: 'image/gif' }] }

test('an image shown twice is fetched once, and has the same address when it comes back', async () => {
  const file = picture()
  const fetchImage = vi.fn(async () => file)
  const revoke = vi.spyOn(URL, 'revokeObjectURL')
  const tile = <AgentMessageImages key="tile" message={message} fetchImage={fetchImage} />
  const thumbnail = <AgentMessageAttachments key="thumbnail" message={message} fetchImage={fetchImage} />
  const { container, rerender } = render([tile, thumbnail])
  await expect.poll(() => container.querySelectorAll('img').length).toBe(2)
  expect(fetchImage).toHaveBeenCalledExactlyOnceWith('m1', 0, expect.any(AbortSignal))

  rerender([thumbnail])
  expect(revoke).not.toHaveBeenCalled()
  const url = container.querySelector('img')!.src
  await expect(fetch(url)).resolves.toHaveProperty('ok', true)

  rerender(null)
  rerender(<AgentMessageImages message={message} fetchImage={async () => file} />)
  await expect.poll(() => container.querySelector('img')?.src).toBe(url)

  rerender(null)
  for (let others = 0; others < 50; others += 1) {
    const other = acquireImage({ owner: file, key: String(others) }, async () => picture())
    await other.image
    other.release()
  }
  expect(revoke).toHaveBeenCalledExactlyOnceWith(url)
  revoke.mockRestore()
})

test('what is no image says so, and a retry fetches anew', async () => {
  const fetchImage = vi.fn(async () => picture())
  fetchImage.mockResolvedValueOnce(new Blob(['%PDF'], { type: 'application/pdf' }))
  render(<AgentMessageImages message={message} fetchImage={fetchImage} />)
  await expect.element(page.getByText('Image unavailable')).toBeInTheDocument()
  await userEvent.click(page.getByRole('button', { name: 'Retry' }))
  await userEvent.click(page.getByRole('button', { name: 'Enlarge pier.gif' }))
  await expect.element(page.getByRole('dialog', { name: 'pier.gif' })).toBeInTheDocument()
  expect(fetchImage).toHaveBeenCalledTimes(2)
})

test('the name under an image is copied as one', async () => {
  const { container } = render(<AgentMessageImages message={message} fetchImage={async () => picture()} />)
  await expect.poll(() => container.querySelector('img')).not.toBeNull()
  getSelection()!.selectAllChildren(container)
  expect(String(getSelection()).trim()).toBe('pier.gif')
})

test('an image is fetched before the column around it has scrolled to it', async () => {
  const near = vi.fn(async () => picture())
  const far = vi.fn(async () => picture())
  render(
    <div style={{ height: 300, overflow: 'auto' }}>
      <div style={{ height: 450 }} />
      <AgentMessageImages message={message} fetchImage={near} />
      <div style={{ height: 450 }} />
      <AgentMessageImages message={message} fetchImage={far} />
    </div>,
  )
  await expect.poll(() => near).toHaveBeenCalledOnce()
  expect(far).not.toHaveBeenCalled()
})
