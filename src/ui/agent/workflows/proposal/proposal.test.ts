import { expect, test } from 'vitest'
import type { WorkflowProposal } from '#ui/state/api/workflow-records.ts'
import { proposalCardState } from './card-state.ts'
import { buildProposalRows } from './rows.ts'

const base: WorkflowProposal = {
  id: 'wp',
  digest: 'd',
  path: 'workflows/a.quorrel',
  definition: {},
  can_save: true,
  can_manage: true,
  can_revise: true,
  can_set_trigger: true,
}
const agent = (model: string, detail = 'Read it') => ({ name: 'openclaw.agent', model, detail })

test('the rows of a proposal hide nothing that a step does', () => {
  const { rows, models, isComplete } = buildProposalRows({
    ...base,
    definition: {
      steps: [
        { id: 'read', pipeline: 'agent' },
        { id: 'pay', pipeline: 'pay' },
        { id: 'each_file', for_each: '$files', pipeline: 'shell' },
        { id: 'again', repeat: { max: 3, until: '$x.approved' }, steps: [{ id: 'inner', pipeline: 'missing' }] },
      ],
    },
    pipeline_checkpoints: { pay: [{ kind: 'approval', prompt: 'Pay?' }] },
    pipeline_commands: {
      agent: [agent('anthropic/claude-sonnet-4-5')],
      pay: [agent('anthropic/claude-sonnet-4-5')],
      shell: [{ name: 'sandbox.exec', detail: 'rm -rf build' }],
    },
  })
  expect(rows.map(({ depth, actor, who, detail }) => [depth, actor, who, detail])).toEqual([
    [0, 'anthropic', 'Agent', 'Read it'],
    [0, 'anthropic', 'Agent → Your approval', 'Agent: Read it\nYour approval: Pay?'],
    [0, 'sandbox', 'For each · Command', 'rm -rf build'],
    [0, 'group', 'Up to 3 rounds', null],
    [1, 'command', 'Command', 'missing'],
  ])
  expect(models).toBe('Claude Sonnet 4.5')
  expect(isComplete).toBe(true)
})

test('models are named where there are several', () => {
  const { rows, models } = buildProposalRows({
    ...base,
    definition: { steps: [{ id: 'a', pipeline: 'a' }] },
    pipeline_commands: { a: [agent('openai/gpt-5')], b: [agent('anthropic/claude-opus-4-5')] },
  })
  expect([rows[0]!.who, models]).toEqual(['GPT-5', '2 models'])
})

const calm = { saving: false, revising: false, saveError: null }
const saved = { at: null, by: { kind: 'user', name: 'Ada' } }
const off = { kind: 'schedule', on: false }

const states: [
  name: string,
  proposal: object,
  changes: object,
  button: string | null,
  notice: string | null,
  footer: string,
][] = [
  ['new', {}, {}, 'Save workflow', null, ''],
  ['a new version', { base_digest: 'b' }, {}, 'Save workflow', null, 'Replaces the saved workflow'],
  ['being saved', {}, { saving: true }, 'Saving…', null, ''],
  ['refused', {}, { saveError: 'No.' }, 'Save workflow', 'No.', ''],
  [
    'of others',
    { can_manage: false, can_save: false },
    {},
    null,
    null,
    'Only people who manage this agent can save it',
  ],
  ['wrong', { error: 'It loops..', can_save: false }, {}, null, 'It loops. Ask the agent to fix it.', ''],
  ['saved', { saved }, {}, 'Saved', null, 'Saved by Ada'],
  ['saved and off', { saved, starts: off }, {}, 'Turn on', null, 'Saved by Ada · Turn it on to start it on its own.'],
  [
    'being turned on',
    { saved, starts: off },
    { saving: true },
    'Turning on…',
    null,
    'Saved by Ada · Turn it on to start it on its own.',
  ],
  [
    'stuck',
    { saved, starts: off, can_set_trigger: false, trigger_error: 'No zone.', runs_on_earlier_version: 2 },
    {},
    'Saved · won’t start on its own',
    null,
    'Saved by Ada · No zone. Ask the agent to set its trigger. · 2 runs already going finish on the earlier version; the next run uses this one.',
  ],
]
test.each(states)('the card of a proposal that is %s', (_, proposal, changes, button, notice, footer) => {
  const state = proposalCardState({ ...base, ...proposal }, true, { ...calm, ...changes }, 0)
  expect([state.button?.label ?? null, state.notice?.text ?? null]).toEqual([button, notice])
  expect(state.footer.map(({ text }) => text).join(' · ')).toBe(footer)
})

test('what cannot be read to its end cannot be saved', () => {
  const { button, notice, canRevise } = proposalCardState(base, false, calm, 0)
  expect([button, canRevise, notice?.text]).toEqual([
    null,
    false,
    'This workflow is too long to show here. Ask for a shorter one.',
  ])
})
