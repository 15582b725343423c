import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import { render } from '#ui/base/kit/testing/render.tsx'
import { NeedsYouCard } from './needs-you-card.tsx'

test('the question is read out with everything that answers it', async () => {
  const question = 'Which rate applies?'
  const options = [{ value: 'day', label: 'Booking day' }]
  render(
    <NeedsYouCard
      id="rate"
      signIn={undefined}
      source="Ledger"
      questions={[{ id: 'rate', question, options, multiSelect: false }]}
      now={0}
      canAnswer
      onAnswer={async () => ''}
    />,
  )
  await expect.element(page.getByRole('button', { name: 'Booking day' })).toHaveAccessibleDescription(question)
  await expect.element(page.getByRole('textbox')).toHaveAccessibleName(`Your answer to ${question}`)
})
