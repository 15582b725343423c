import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from '../kit/testing/render.tsx'
import { keepBeyondWindow, useKeptState } from './kept-state.ts'

interface FormProps {
  owner: object
  sending: Promise<void>
}

function Form({ owner, sending }: FormProps) {
  const [text, setText, forget] = useKeptState(owner, 'text', () => '')
  return (
    <>
      <input value={text} onChange={(event) => setText(event.target.value)} />
      <button onClick={() => void sending.then(forget)}>Send</button>
    </>
  )
}

test.each([
  ['what was sent is not there again', '', ''],
  ['what they write then stays', ' Two', 'One Two'],
])('for whoever comes back before the answer, %s', async (_, typed, left) => {
  const { promise: sending, resolve } = Promise.withResolvers<void>()
  const props = { owner: {}, sending }
  const { rerender } = render(<Form key="1" {...props} />)
  const field = page.getByRole('textbox')
  await userEvent.type(field, 'One')
  await page.getByRole('button').click()
  rerender(null)
  rerender(<Form key="2" {...props} />)
  if (typed) await userEvent.type(field, typed)
  await expect.element(field).toHaveValue(`One${typed}`)
  resolve()
  await sending
  await new Promise(requestAnimationFrame)
  await expect.element(field).toHaveValue(left)
  rerender(null)
  rerender(<Form key="3" {...props} />)
  await expect.element(field).toHaveValue(left)
})

test('over a restart what was begun stays until it is sent, unless an older build kept something else', async () => {
  const values = new Map<string, unknown>([['text', { body: 'Of an older build' }]])
  const field = page.getByRole('textbox')
  const { rerender } = render(null)
  const restart = () => {
    const owner = {}
    keepBeyondWindow(owner, values)
    rerender(<Form key={crypto.randomUUID()} owner={owner} sending={Promise.resolve()} />)
  }
  restart()
  await expect.element(field).toHaveValue('')
  await userEvent.type(field, 'One')
  restart()
  await expect.element(field).toHaveValue('One')
  await page.getByRole('button').click()
  await expect.element(field).toHaveValue('')
  expect(values.size).toBe(0)
})
