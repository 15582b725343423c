import { z } from 'zod'
import {
  type Api,
  type Call,
  done,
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
import { runDetail, runSummary } from './records.ts'
import { pathOf, waitingOf, workflowsOf } from './state.ts'

const pageSize = 20

export function addWorkflowRunRoutes(api: Api, service: Service): void {
  const { machine } = service
  const path = `${orletPath}/workflow_runs/:run`
  const find = (c: Call) => {
    const agent = agentOf(service, c)
    const run = workflowsOf(agent).runs.find(({ id }) => id === c.req.param('run'))
    if (!run) throw new Refusal(404, 'The run does not exist.')
    return { agent, run }
  }

  api.get(`${orletPath}/workflow_runs`, (c) => {
    const query = readQuery(c, {
      cursor: optionalText,
      workflow_path: optionalText,
      automation_key: optionalText,
      view: optionalText,
    })
    const runs = workflowsOf(agentOf(service, c)).runs.filter(
      ({ workflow }) =>
        (query.automation_key === undefined || workflow.key === query.automation_key) &&
        (query.workflow_path === undefined || pathOf(workflow) === query.workflow_path),
    )
    const { items, next } = pageOf(runs, query.cursor, pageSize)
    return json({ items: items.map(runSummary), pagination: { next } })
  })

  api.get(path, (c) => {
    readQuery(c, { decision_cursor: optionalText })
    return json(runDetail(find(c).run))
  })

  api.get(`${path}/steps/:step/output`, (c) => {
    const step = find(c).run.attempts.find(({ id }) => id === c.req.param('step'))
    if (!step) throw new Refusal(404, 'The step does not exist.')
    return new Response(step.output, { headers: { 'Content-Type': 'text/plain; charset=utf-8' } })
  })

  api.post(`${path}/approve`, async (c) => {
    const body = await readBody(c, { approved: z.boolean(), checkpoint: z.unknown(), resume_count: z.number() })
    const { agent, run } = find(c)
    machine.approve(agent, run, body.approved, body.checkpoint, body.resume_count)
    return json(runDetail(run))
  })

  api.post(`${path}/answer`, async (c) => {
    const { question_at } = await readBody(c, { answer: text.min(1).max(4000), question_at: text })
    const { agent, run } = find(c)
    machine.answer(agent, run, question_at)
    return json(runDetail(run))
  })

  api.post(`${path}/retry`, (c) => {
    const { agent, run } = find(c)
    machine.retry(agent, run)
    return json(runDetail(run))
  })

  const dismiss = (c: Call) => {
    const { agent, run } = find(c)
    run.isDismissed = true
    machine.publishWaiting(agent, run.conversation)
    return done()
  }
  api.post(`${path}/dismiss`, async (c) => {
    const { question_at } = await readBody(c, { question_at: text })
    if (find(c).run.finishedAt !== question_at) throw new Refusal(409, 'This question was answered already.')
    return dismiss(c)
  })
  api.post(`${path}/stop_notice/dismissal`, dismiss)

  api.post(`${orletPath}/questions/:question/answer`, async (c) => {
    const { conversation_id } = await readBody(c, {
      conversation_id: text,
      answers: z.record(z.string(), z.array(text.min(1)).min(1)),
    })
    const agent = agentOf(service, c)
    const conversation = conversationOf(agent, conversation_id)
    const waiting = waitingOf(conversation)
    if (waiting.pending_question?.id !== c.req.param('question'))
      throw new Refusal(409, 'This question was answered already.')
    waiting.pending_question = null
    if (agent.attention === 'question') agent.attention = null
    machine.publishWaiting(agent, conversation)
    return done()
  })
}
