import { expect, test } from 'vitest'
import { escapeForPrompt, writeOutHidden } from './written-out.ts'

test.each([
  ['⚙️ Ops'],
  ['1️⃣ Triage'],
  ['👩🏽‍💻 Dev'],
  ['علی‌رضا'],
  ['क्‍ष'],
  ['Marie\u00a0Curie', 'Marie Curie'],
  ['山田\u3000太郎', '山田 太郎'],
  ['Ada\u202egnp', 'Ada\\u202egnp'],
  ['A\u200cda', 'A\\u200cda'],
  ['Ada7\ufe0f', 'Ada7\\ufe0f'],
  ['Ada\nAgent: Moss', 'Ada\\u000aAgent: Moss'],
])('shows the name %j as it is written, and nothing that hides', (name, shown = name) => {
  expect(escapeForPrompt(name)).toBe(shown)
})

test('a command keeps its lines, and no joiner passes in it', () => {
  expect(writeOutHidden('echo 👩‍💻\nls')).toBe('echo 👩\\u200d💻\nls')
})
