import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import { askQuestion } from './ask-question.ts'
import { questionMarkup } from '../style.ts'

test('whoever cannot see the window hears the command with the button that has the focus', async () => {
  document.body.innerHTML = questionMarkup
  void askQuestion({
    title: 'Local command request',
    message: 'Allow this command?',
    command: [{ text: 'rm -rf ~/work', kind: 'said' }],
    buttons: ['Deny', 'Allow once'],
    defaultButton: 0,
    cancelButton: 0,
  })
  const deny = page.getByRole('button', { name: 'Deny' })
  await expect.element(deny).toHaveFocus()
  await expect.element(deny).toHaveAccessibleDescription('Allow this command? rm -rf ~/work')
})
