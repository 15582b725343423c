import { z } from 'zod'
import {
  type Api,
  type Call,
  json,
  optionalText,
  orletPath,
  pageOf,
  readBody,
  readQuery,
  Refusal,
  text,
} from '../http.ts'
import { agentOf, conversationOf, type Service } from '../service.ts'
import { newId } from '../workspace.ts'
import { automationRecord, automationSummary, runDetail, runTotals, workflowDetail } from './records.ts'
import { type Definition, pathOf, versionIdOf, type WorkflowRun, workflowsOf } from './state.ts'

const pageSize = 20
const anyRecord = z.record(z.string(), z.unknown())
const action = z.enum(['save', 'pause', 'resume', 'remove'])
const budgets = z.strictObject({
  run_budget_usd: z.number().positive('must be more than 0').nullable(),
  run_budget_seconds: z.number().int().positive('must be more than 0').nullable(),
  budget_usd: z.number().positive('must be more than 0').nullable(),
  budget_period: z.enum(['day', 'week', 'month']).nullable(),
})

const stale = () => new Refusal(409, 'This changed meanwhile. Refresh and try again.')

/** Field errors are named by the field alone, wherever it lies. A schedule is one field. */
function fieldErrors({ issues }: z.ZodError): Record<string, string[]> {
  const errors: Record<string, string[]> = {}
  for (const { path, message } of issues)
    (errors[path[0] === 'schedule' ? 'schedule' : String(path.at(-1))] ??= []).push(message)
  return errors
}

function checkedSettings<T>(schema: z.ZodType<T>, settings: unknown): T {
  const result = schema.safeParse(settings)
  if (result.success) return result.data
  throw new Refusal(422, 'The settings are not valid.', { errors: fieldErrors(result.error) })
}

const scheduleSettings = z.strictObject({
  version_id: text,
  schedule: z.discriminatedUnion('type', [
    z.strictObject({ type: z.literal('interval'), seconds: z.number().min(5), anchor: z.unknown().optional() }),
    z.strictObject({
      type: z.literal('cron'),
      expression: z.string().regex(/^\S+( \S+){4}$/, 'needs five parts'),
      timezone: text,
    }),
  ]),
  input: anyRecord,
  conversation_id: text,
  budgets,
})

const eventSettings = z.strictObject({
  version_id: text,
  input: anyRecord,
  budgets,
  daily_limit: z.number().int().positive('must be more than 0').optional(),
})

export function addAutomationRoutes(api: Api, service: Service): void {
  const { machine } = service
  /** Starts by their request id, so that one that is repeated gives the same run. */
  const started = new Map<string, WorkflowRun>()
  const find = (c: Call) => {
    const agent = agentOf(service, c)
    const workflow = workflowsOf(agent).workflows.find(({ key }) => key === c.req.param('automation'))
    if (!workflow) throw new Refusal(404, 'The automation does not exist.')
    return { agent, workflow, answer: () => json(automationRecord(workflow, agent.canManage)) }
  }

  api.get(`${orletPath}/automations`, (c) => {
    const { cursor } = readQuery(c, { cursor: optionalText })
    const { items, next } = pageOf(workflowsOf(agentOf(service, c)).workflows, cursor, pageSize)
    return json({ items: items.map(automationSummary), pagination: { next } })
  })

  api.get(`${orletPath}/automations/:automation`, (c) => find(c).answer())

  api.put(`${orletPath}/automations/:automation`, async (c) => {
    const { definition, expected_revision } = await readBody(c, {
      definition: z.looseObject({ steps: z.array(z.looseObject({ id: text })) }),
      expected_revision: z.number(),
    })
    const { workflow, answer } = find(c)
    if (workflow.revision !== expected_revision) throw stale()
    workflow.definition = definition as Definition
    workflow.revision += 1
    return answer()
  })

  api.post(`${orletPath}/automations/:automation/runs`, async (c) => {
    const { version_id, request_id } = await readBody(c, { version_id: text, request_id: z.uuid(), input: anyRecord })
    const { agent, workflow } = find(c)
    const known = started.get(request_id)
    if (known) return json(runDetail(known))
    if (version_id !== versionIdOf(workflow)) throw stale()
    const run = machine.start(agent, workflow, conversationOf(agent), { source: 'manual' })
    started.set(request_id, run)
    return json(runDetail(run))
  })

  api.put(`${orletPath}/automations/:automation/schedule`, async (c) => {
    const body = await readBody(c, {
      action,
      schedule_key: text,
      expected_revision: z.number().nullable(),
      settings: z.unknown().optional(),
    })
    const { agent, workflow, answer } = find(c)
    const { schedules } = workflow
    const known = schedules.find(({ key }) => key === body.schedule_key)
    if ((known?.revision ?? null) !== body.expected_revision) throw stale()
    if (body.action === 'save') {
      const { version_id: _, ...settings } = checkedSettings(scheduleSettings, body.settings)
      if (!agent.conversations.has(settings.conversation_id))
        throw new Refusal(422, 'The settings are not valid.', {
          errors: { conversation_id: ['This conversation does not exist.'] },
        })
      const changes = { ...settings, version_number: workflow.revision, revision: (known?.revision ?? 0) + 1 }
      if (known) Object.assign(known, changes)
      else schedules.push({ id: newId('schedule'), key: body.schedule_key, paused: false, ...changes })
    } else if (known && body.action === 'remove') schedules.splice(schedules.indexOf(known), 1)
    else if (known) Object.assign(known, { paused: body.action === 'pause', revision: known.revision + 1 })
    machine.follow(agent, workflow)
    return answer()
  })

  api.put(`${orletPath}/automations/:automation/events`, async (c) => {
    const body = await readBody(c, {
      action,
      subscription_key: text,
      expected_revision: z.number().nullable(),
      settings: z.unknown().optional(),
    })
    const { workflow, answer } = find(c)
    const { events } = workflow
    const known = events.find(({ subscription_key }) => subscription_key === body.subscription_key)
    if ((known?.revision ?? null) !== body.expected_revision) throw stale()
    if (body.action === 'save') {
      const { version_id: _, daily_limit = 100, ...settings } = checkedSettings(eventSettings, body.settings)
      const changes = {
        ...settings,
        daily_limit,
        version_number: workflow.revision,
        revision: (known?.revision ?? 0) + 1,
      }
      if (known) Object.assign(known, changes)
      else events.push({ id: newId('event'), subscription_key: body.subscription_key, paused: false, ...changes })
    } else if (known && body.action === 'remove') events.splice(events.indexOf(known), 1)
    else if (known) Object.assign(known, { paused: body.action === 'pause', revision: known.revision + 1 })
    return answer()
  })

  api.get(`${orletPath}/workflows`, (c) => {
    const { view, workflow_path } = readQuery(c, { view: z.literal('summary').optional(), workflow_path: optionalText })
    const { workflows } = workflowsOf(agentOf(service, c))
    if (view) {
      const list = workflows.map((workflow) => ({
        path: pathOf(workflow),
        name: workflow.name,
        description: workflow.definition.description ?? null,
      }))
      return json({ truncated: false, workflows: list })
    }
    const chosen = workflows.filter((workflow) => workflow_path === undefined || pathOf(workflow) === workflow_path)
    return json({ templates: [], truncated: false, workflows: chosen.map(workflowDetail) })
  })

  api.get(`${orletPath}/workflow_runs/summary`, (c) => {
    const { workflows, runs } = workflowsOf(agentOf(service, c))
    const ran = workflows.filter((workflow) => runs.some((run) => run.workflow === workflow))
    return json({ days: 30, workflows: ran.map((workflow) => runTotals(workflow, runs)) })
  })
}
