import { useState } from 'react'
import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { loadLateCode } from '#ui/base/common/late-code.ts'
import { render } from '#ui/base/kit/testing/render.tsx'
import { MessageComposer } from './message-composer.tsx'
import type { ComposerDraft } from './send-rules.ts'

test('the editor goes on where somebody is writing already, and nothing moves', async () => {
  let text = ''
  function Owner() {
    const [draft, setDraft] = useState<ComposerDraft>({ text })
    text = draft.text
    return (
      <div style={{ width: 480 }}>
        <MessageComposer
          agentName="Moss"
          draft={draft}
          loadCommands={async () => []}
          onSubmit={() => undefined}
          onChange={setDraft}
        />
      </div>
    )
  }
  render(<Owner />)
  const field = () => page.getByRole('textbox', { name: 'Message Moss' }).element()
  const look = () => {
    const { font, color, lineHeight, padding } = getComputedStyle(field())
    return { font, color, lineHeight, padding, box: field().getBoundingClientRect().toJSON() as object }
  }

  await userEvent.click(field())
  await userEvent.keyboard('One{Shift>}{Enter}{Enter}{/Shift}three')
  await userEvent.keyboard('{ArrowLeft}{ArrowLeft}{Shift>}{ArrowLeft}{/Shift}')
  const before = look()
  expect(field().tagName).toBe('TEXTAREA')
  await loadLateCode()
  await expect.poll(() => field().tagName).toBe('DIV')
  expect(document.activeElement).toBe(field())
  expect(look()).toEqual(before)
  await userEvent.keyboard('R')
  await expect.poll(() => text).toBe('One\n\nthRee')
})
