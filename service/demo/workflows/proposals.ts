import { type Proposal, proposalPart, workflowsOf } from '../../workflows/state.ts'
import type { Agent } from '../../workspace.ts'
import type { NewPart } from '../build.ts'

type Sketch = Pick<Proposal, 'id' | 'path' | 'name' | 'definition' | 'pipelines' | 'starts'> & Partial<Proposal>

const propose = (sketch: Sketch): Proposal => ({
  digest: 'sha256-1',
  base_digest: null,
  pipeline_checkpoints: {},
  native_rows: null,
  saved: null,
  can_save: true,
  can_manage: true,
  can_set_trigger: true,
  can_revise: true,
  trigger_error: null,
  error: null,
  stale: false,
  runs_on_earlier_version: 0,
  agent_steps: { model: 'anthropic/claude-sonnet-4-5', reasoning: null, reasoning_mixed: false },
  model_choices: ['anthropic/claude-sonnet-4-5', 'anthropic/claude-opus-4-5', 'openai/gpt-5-mini'],
  reasoning_choices: ['low', 'medium', 'high'],
  ...sketch,
})

export const leaseProposalId = 'wp_lease_reminders_000001'

export const leaseReminders = (): Proposal =>
  propose({
    id: leaseProposalId,
    path: 'workflows/lease-reminders.quorrel',
    name: 'Lease reminders',
    definition: {
      description: 'Looks for leases that end within 90 days and writes to whoever signed them.',
      steps: [
        { id: 'read_leases', pipeline: 'read' },
        { id: 'find_endings', pipeline: 'openclaw.agent.find', description: 'Finds those that end within 90 days' },
        { id: 'write_to_signers', pipeline: 'orlet.send.write', when: '$find_endings.json.status == "done"' },
      ],
    },
    pipelines: {
      read: { commands: [{ name: 'sandbox.exec', detail: 'tern leases list --json' }] },
      'openclaw.agent.find': {
        commands: [
          {
            name: 'openclaw.agent',
            detail: 'Find the leases that end within 90 days.',
            model: 'anthropic/claude-sonnet-4-5',
          },
        ],
      },
      'orlet.send.write': { commands: [{ name: 'orlet.send', detail: 'Your lease ends soon.', recipient: 'main' }] },
    },
    starts: {
      kind: 'schedule',
      schedule: { type: 'cron', expression: '0 8 * * 1', timezone: 'Europe/Berlin' },
      on: false,
    },
  })

const berthCheck = (id: string): Proposal =>
  propose({
    id,
    path: 'workflows/berth-check.quorrel',
    name: 'berth-check',
    definition: {
      description: 'Looks for ferries that will find their berth taken.',
      steps: [
        { id: 'read_harbour_plan', pipeline: 'plan' },
        { id: 'find_clashes', pipeline: 'openclaw.agent.clashes' },
        {
          id: 'move_a_berth',
          approval: { prompt: 'Move the ferry to another berth?' },
          when: '$find_clashes.json.verdict == "clash"',
        },
        { id: 'tell_the_crew', pipeline: 'orlet.send.tell' },
      ],
    },
    pipelines: {
      plan: {
        commands: [{ name: 'sandbox.exec', detail: 'tern harbour plan --tomorrow' }],
        act: { output: '3 ships' },
      },
      'openclaw.agent.clashes': {
        commands: [
          { name: 'openclaw.agent', detail: 'Find ships at the same berth.', model: 'anthropic/claude-sonnet-4-5' },
        ],
      },
      'orlet.send.tell': {
        commands: [{ name: 'orlet.send', detail: 'Your berth has changed.', recipient: '@night-shift' }],
      },
    },
    starts: {
      kind: 'schedule',
      schedule: { type: 'cron', expression: '30 5 * * 1-5', timezone: 'Europe/Berlin' },
      on: false,
      run_budget_usd: 0.5,
    },
  })

const longWorkflow = (id: string, steps: number): Proposal =>
  propose({
    id,
    path: 'workflows/every-cabin.quorrel',
    name: 'Every cabin',
    definition: {
      description: `Looks at each of ${steps} cabins.`,
      steps: Array.from({ length: steps }, (_, index) => ({ id: `check_cabin_${index + 1}`, pipeline: 'check' })),
    },
    pipelines: { check: { commands: [{ name: 'sandbox.exec', detail: 'tern cabins check' }] } },
    starts: null,
  })

/** An answer to a message that asks for a workflow. */
export function workflowReply(agent: Agent, asked: string): NewPart[] | null {
  if (!/\bworkflow\b/i.test(asked)) return null
  const { proposals } = workflowsOf(agent)
  const id = `wp_${crypto.randomUUID().replaceAll('-', '').slice(0, 22)}`
  const proposal = /\blong\b/i.test(asked) ? longWorkflow(id, 200) : berthCheck(id)
  proposals.push(proposal)
  return [{ type: 'text', text: 'I can do this by myself from now on. Have a look:' }, proposalPart(proposal)]
}
