import { expect, test } from 'vitest'
import { createOpenQuestion } from './open-question.ts'
import type { Question, QuestionAnswer } from './page-scripts/stage-types.ts'

const berth: Question = {
  heading: 'harbour.example says',
  message: 'Which berth?',
  fields: [{ label: 'Answer', type: 'text', value: '' }],
  accept: 'OK',
  cancel: 'Cancel',
}

/** What stands over the page, and how it is answered. */
function createStage() {
  const shown: { question: Question; answer: (answer: QuestionAnswer) => void }[] = []
  const open = createOpenQuestion((question) => new Promise((answer) => shown.push({ question, answer })))
  return { open, shown }
}

test('a question waits while another page has its place, with what was typed already', async () => {
  const { open, shown } = createStage()
  const asked = open.ask(berth)
  shown[0]!.answer({ isAccepted: null, values: ['6'] })
  await Promise.resolve()
  expect([shown.length, open.isOpen()]).toEqual([1, true])
  open.pageShown()
  await expect.poll(() => shown.length).toBe(2)
  expect(shown[1]!.question.fields[0]!.value).toBe('6')
  shown[1]!.answer({ isAccepted: true, values: ['7'] })
  expect(await asked).toEqual({ isAccepted: true, values: ['7'] })
  expect(open.isOpen()).toBe(false)
})

test('it does not come back when its page has gone on meanwhile', async () => {
  const { open, shown } = createStage()
  const asked = open.ask(berth)
  shown[0]!.answer({ isAccepted: null, values: [''] })
  await Promise.resolve()
  open.end()
  expect(await asked).toBeNull()
  expect(shown).toHaveLength(1)
})
