import { expect, onTestFinished, test } from 'vitest'
import { conversationKey } from '#shared/keys.ts'
import { createScriptedService } from '#ui/state/controller/testing/scripted-service.ts'
import { forgetChosenModels } from './forget-chosen-models.ts'

test('no conversation of the agent goes on with a model that was chosen before the plan', async () => {
  const workspace = createScriptedService().createPage()
  onTestFinished(() => workspace.dispose())
  await workspace.start()
  await workspace.selectAgent('agent_a')
  const { data } = workspace.getShellSnapshot()
  const modelPolicy = { provider: 'openai', model: 'standard', reasoning: null }
  workspace.setComposer('agent_a', (values) => ({ ...values, modelPolicy }))
  for (const agentId of ['agent_a', 'agent_b']) {
    const place = { id: conversationKey(agentId, 'thread_1'), agentId, conversationId: 'thread_1' }
    await data!.saveDraft({ ...place, text: 'Later', modelPolicy, operation: null, receipt: null })
  }

  forgetChosenModels(workspace, 'agent_a')
  const policyOf = (agentId: string) => data!.getDraft(conversationKey(agentId, 'thread_1'))?.modelPolicy
  expect(workspace.getSnapshot().modelPolicy).toEqual({ mode: 'platform_default' })
  expect(policyOf('agent_a')).toEqual({ mode: 'platform_default' })
  expect(policyOf('agent_b')).toEqual(modelPolicy)
})
