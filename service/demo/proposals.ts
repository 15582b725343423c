export interface DemoProposal {
  readonly id: string
  readonly agent_id: string
  digest: string
  saved: { at: string; by: { kind: string; name: string } } | null
  agent_steps: { model: string | null; reasoning: string; reasoning_mixed: boolean }
  readonly [member: string]: unknown
}

export const leaseProposalId = 'wp_lease_reminders_000001'

export const demoProposals: readonly DemoProposal[] = [
  {
    id: leaseProposalId,
    agent_id: 'agent_papertrail',
    digest: 'sha256-1',
    base_digest: null,
    path: 'workflows/lease-reminders.quorrel',
    name: 'Lease reminders',
    definition: { description: 'Looks for leases that end within 90 days and writes to whoever signed them.' },
    pipeline_checkpoints: {},
    pipeline_commands: {},
    native_rows: null,
    starts: { kind: 'schedule', label: 'Every Monday at 08:00', on: false },
    saved: null,
    can_save: true,
    can_manage: true,
    can_set_trigger: true,
    can_revise: true,
    trigger_error: null,
    error: null,
    stale: false,
    runs_on_earlier_version: 0,
    agent_steps: { model: 'sonnet', reasoning: 'medium', reasoning_mixed: false },
    model_choices: [],
    reasoning_choices: ['low', 'medium', 'high'],
  },
]
