import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from '../kit/testing/render.tsx'
import { keepsPaneOpen, typedTextProps } from './typed-text.ts'

const Pane = ({ error }: { error?: string }) => (
  <div {...typedTextProps}>
    <form onSubmit={(event) => event.preventDefault()}>
      <input />
      <button>Save</button>
    </form>
    {error && <p role="alert">{error}</p>}
  </div>
)

test('Escape leaves a pane open while text in it was not sent, or was refused', async () => {
  const { container, rerender } = render(<Pane />)
  const isKept = () => keepsPaneOpen(container, container)
  await userEvent.type(page.getByRole('textbox'), 'A secret')
  expect(isKept()).toBe(true)
  await userEvent.click(page.getByRole('button'))
  expect(isKept()).toBe(false)
  rerender(<Pane error="Use uppercase letters." />)
  await expect.poll(isKept).toBe(true)
})
