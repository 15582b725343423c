import { expect, test } from 'vitest'
import { answerWhole, damagesOf, faultsOf, fullAnswers, kept, type Start } from './testing/damaged-starts.tsx'

test('the whole records show the workspace', async () => {
  const starts: [string, Start][] = [
    ['with the service', { files: kept, answer: answerWhole }],
    ['offline', { files: kept }],
  ]
  expect(await faultsOf(starts)).toEqual([])
})

test.each(Object.keys(fullAnswers))('with any damage to the answer of %s, the workspace stands', async (route) => {
  const starts = damagesOf(fullAnswers[route]!)
    // That is no damage: the service says that no agent is selected.
    .filter(([name]) => name !== 'selected_agent null')
    .map(([name, damaged]): [string, Start] => [
      name,
      {
        files: kept,
        answer: (asked) => (asked === route ? damaged : answerWhole(asked)),
        ...(route.endsWith('/orlet') && { snapshot: damaged }),
      },
    ])
  expect(await faultsOf(starts)).toEqual([])
})
