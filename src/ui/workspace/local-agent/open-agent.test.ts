import { expect, test } from 'vitest'
import { createLocalAgentWorkspace } from '#ui/state/local-agents/agents-store.ts'
import { openLocalAgentOf } from './open-agent.ts'

test('half-written instructions are still there after another screen, and gone after another agent', async () => {
  const agents = ['a', 'b'].map((id) => ({ id, name: id, folder: '/', runtime: { kind: 'codex' }, instructions: '' }))
  const store = createLocalAgentWorkspace({ request: async () => agents })
  await store.start()
  const instructionsOf = (id: string) => openLocalAgentOf(store, id).instructions
  instructionsOf('a').setText('Be brief')
  const written = ['a', 'b', 'a'].map((id) => instructionsOf(id).getSnapshot().text)
  expect(written).toEqual(['Be brief', null, null])
})
