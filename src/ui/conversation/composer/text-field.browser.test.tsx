import { useState } from 'react'
import { flushSync } from 'react-dom'
import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { loadLateCode } from '#ui/base/common/late-code.ts'
import { render } from '#ui/base/kit/testing/render.tsx'
import { MessageComposer } from './message-composer.tsx'
import type { ComposerDraft } from './send-rules.ts'

test('a draft goes on at its end, also before the editor is there', async () => {
  let text = 'Please delete '
  render(
    <MessageComposer
      agentName="Moss"
      draft={{ text }}
      loadCommands={async () => []}
      onSubmit={() => undefined}
      onChange={(update) => ({ text } = update({ text }))}
    />,
  )
  const field = page.getByRole('textbox', { name: 'Message Moss' }).element() as HTMLElement
  expect(field.tagName).toBe('TEXTAREA')
  field.focus()
  await userEvent.keyboard('!')
  expect(text).toBe('Please delete !')
})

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

test('the editor leaves the focus to whoever writes elsewhere, and goes on at the end when it gets it', async () => {
  await loadLateCode()
  let text = 'Please delete '
  const search = <input key="search" aria-label="Search" />
  const { rerender } = render([search])
  const field = page.getByRole('textbox', { name: 'Search' })
  await userEvent.click(field)
  await userEvent.keyboard('nig')
  rerender([
    search,
    <MessageComposer
      key="composer"
      agentName="Moss"
      draft={{ text }}
      loadCommands={async () => []}
      onSubmit={() => undefined}
      onChange={(update) => ({ text } = update({ text }))}
    />,
  ])
  const composer = page.getByRole('textbox', { name: 'Message Moss' })
  await expect.element(composer).toHaveTextContent('Please delete')
  await userEvent.keyboard('ht shift')
  await expect.element(field).toHaveValue('night shift')

  ;(composer.element() as HTMLElement).focus()
  await userEvent.keyboard('pier 2')
  await expect.poll(() => text).toBe('Please delete pier 2')
})

test('the caret is back in the editor after a press on Send', async () => {
  await loadLateCode()
  const field = page.getByRole('textbox', { name: 'Message Moss' })
  function Owner() {
    const [draft, setDraft] = useState<ComposerDraft>({ text: '' })
    return (
      <MessageComposer
        agentName="Moss"
        draft={draft}
        loadCommands={async () => []}
        onSubmit={() => {
          flushSync(() => setDraft({ text: '' }))
          ;(field.element() as HTMLElement).focus()
        }}
        onChange={setDraft}
      />
    )
  }
  render(<Owner />)
  await userEvent.click(field)
  await userEvent.keyboard('The first one')
  await userEvent.click(page.getByRole('button', { name: 'Send message' }))
  await expect.element(field).not.toHaveTextContent('The first one')
  // Real keys are lost without a caret. Those of a test are not.
  expect(field.element().contains(getSelection()!.anchorNode)).toBe(true)
})
