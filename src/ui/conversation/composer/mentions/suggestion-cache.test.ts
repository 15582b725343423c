import { expect, test, vi } from 'vitest'
import type { ComposerSuggestion } from '#ui/state/api/clients/inputs.ts'
import { createTestClock } from '#ui/state/delivery/test-clock.ts'
import { createSuggestionCache } from './suggestion-cache.ts'

const named = (name: string): ComposerSuggestion => ({
  source: 'agent',
  name,
  display_name: name,
  description: '',
  skill_model_visible: false,
})

test('asks for agents once the typing pauses, keeps what still matches meanwhile, and drops late answers', async () => {
  const clock = createTestClock()
  const cache = createSuggestionCache({ onLoaded: () => {}, typingPauseMs: 150, clock })
  const answers = new Map<string, PromiseWithResolvers<ComposerSuggestion[]>>()
  const load = vi.fn((_: AbortSignal, _kind: string, query: string) => {
    const answer = Promise.withResolvers<ComposerSuggestion[]>()
    answers.set(query, answer)
    return answer.promise
  })
  const shown = () => {
    const { status, suggestions } = cache.getSnapshot().agents!
    return [status, ...suggestions.map(({ name }) => name)]
  }
  const pass = async (ms: number) => {
    clock.advance(ms)
    await new Promise((resolve) => setTimeout(resolve))
  }

  cache.ask(load, 'agents', 'l')
  await pass(100)
  cache.ask(load, 'agents', 'le')
  await pass(150)
  expect(load.mock.calls.map(([, , query]) => query)).toEqual(['le'])
  answers.get('le')!.resolve([named('ledger'), named('lemon')])
  await pass(0)
  expect(shown()).toEqual(['ready', 'ledger', 'lemon'])

  cache.ask(load, 'agents', 'led')
  expect(shown()).toEqual(['loading', 'ledger'])
  await pass(150)
  cache.ask(load, 'agents', 'lem')
  answers.get('led')!.resolve([named('late')])
  await pass(150)
  expect(shown()).toEqual(['loading'])
  answers.get('lem')!.reject(new Error('no line'))
  await pass(0)
  expect(shown()).toEqual(['failed'])

  cache.ask(load, 'agents', 'lem')
  expect(shown()).toEqual(['failed'])
  cache.retry(load, 'agents')
  await pass(150)
  answers.get('lem')!.resolve([named('lemon')])
  await pass(0)
  await pass(59_000)
  cache.ask(load, 'agents', 'lem')
  expect(shown()).toEqual(['ready', 'lemon'])
  await pass(1_000)
  cache.ask(load, 'agents', 'lem')
  expect(shown()).toEqual(['loading', 'lemon'])
})
