import { type Api, type Call, json, orletPath, readBody, Refusal, text } from '../http.ts'
import { agentOf, type Service, userOf } from '../service.ts'
import { commandTable } from './records.ts'
import { type Proposal, type SavedWorkflow, workflowsOf } from './state.ts'

const keyOf = ({ path }: Proposal) => path.replace(/^workflows\//, '').replace(/\.quorrel$/, '')

const recordOf = ({ pipelines, ...proposal }: Proposal) => ({ ...proposal, pipeline_commands: commandTable(pipelines) })

/** A saved proposal stands among the agent's workflows and its automations. */
function save(proposal: Proposal, workflows: SavedWorkflow[]): SavedWorkflow {
  const key = keyOf(proposal)
  const known = workflows.find((workflow) => workflow.key === key)
  const { name, definition, pipelines } = proposal
  if (known) return Object.assign(known, { name, definition, revision: known.revision + 1 })
  const workflow = { key, name, definition, pipelines, revision: 1, schedules: [], events: [], subscriptions: [] }
  workflows.push(workflow)
  return workflow
}

function turnOn({ starts }: Proposal, { schedules, revision }: SavedWorkflow): void {
  if (!starts) return
  starts.on = true
  if (starts.kind !== 'schedule' || schedules.length > 0) return
  schedules.push({
    id: `schedule_${schedules.length}`,
    key: 'primary',
    schedule: starts.schedule ?? {},
    paused: false,
    version_number: revision,
    revision: 1,
    conversation_id: 'main',
    input: {},
    budgets: {},
  })
}

export function addWorkflowProposalRoutes(api: Api, service: Service): void {
  const path = `${orletPath}/workflow_proposals/:proposal`
  const find = (c: Call) => {
    const agent = agentOf(service, c)
    const proposal = workflowsOf(agent).proposals.find(({ id }) => id === c.req.param('proposal'))
    if (!proposal) throw new Refusal(404, 'The proposal does not exist.')
    return { agent, proposal }
  }
  const assertDigest = (proposal: Proposal, digest: string) => {
    if (proposal.digest !== digest) throw new Refusal(409, 'The proposal changed. Look at it again.')
  }

  api.get(path, (c) => json(recordOf(find(c).proposal)))

  /** The first time saves, the second time turns on. */
  api.post(`${path}/save`, async (c) => {
    const { digest } = await readBody(c, { digest: text })
    const { agent, proposal } = find(c)
    assertDigest(proposal, digest)
    const { workflows } = workflowsOf(agent)
    const known = proposal.saved && workflows.find(({ key }) => key === keyOf(proposal))
    const workflow = known ?? save(proposal, workflows)
    if (known) turnOn(proposal, known)
    else proposal.saved = { at: new Date().toISOString(), by: { kind: 'user', name: userOf(service, c).name } }
    service.machine.follow(agent, workflow)
    return json(recordOf(proposal))
  })

  api.post(`${path}/revise`, async (c) => {
    const { digest, model, reasoning } = await readBody(c, { digest: text, model: text, reasoning: text.nullable() })
    const { proposal } = find(c)
    assertDigest(proposal, digest)
    proposal.agent_steps = { model, reasoning, reasoning_mixed: false }
    proposal.digest = `${proposal.digest}+`
    return json(recordOf(proposal))
  })
}
