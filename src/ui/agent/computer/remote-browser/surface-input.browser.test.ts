import { expect, onTestFinished, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import { listenToSurface, type SurfaceInputOptions } from './surface-input.ts'

test.for([
  ['is cut once it was copied', 'Berth 6', ['keyDown', 'keyUp']],
  ['stays while it cannot be copied', null, []],
] as const)('text of the remote page %s', async ([, text, sent]) => {
  const canvas = document.body.appendChild(document.createElement('canvas'))
  const field = document.body.appendChild(document.createElement('textarea'))
  const input = vi.fn<SurfaceInputOptions['client']['input']>(async () => undefined)
  const client = {
    input,
    copy: vi.fn(async () => text ?? Promise.reject<string>(new Error('No answer'))),
    takeList: async () => null,
    chooseFromList: async () => undefined,
  }
  const stop = listenToSurface({ client, kind: 'page', canvas, field, viewportOf: () => null })
  onTestFinished(() => {
    stop()
    canvas.remove()
    field.remove()
  })
  field.focus()
  await userEvent.keyboard('{Control>}')
  input.mockClear()
  await userEvent.keyboard('x')
  await vi.waitFor(() => expect(client.copy).toHaveBeenCalledOnce())
  await new Promise((resolve) => setTimeout(resolve, 100))
  expect(input.mock.calls.map(([, params]) => 'type' in params && params.type)).toEqual(sent)
  await userEvent.keyboard('{/Control}')
})
