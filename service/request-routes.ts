import { z } from 'zod'
import { resultPage } from './approval-page.ts'
import {
  type Api,
  type Call,
  idempotencyKey,
  json,
  organizationPath,
  orletPath,
  readBody,
  readQuery,
  Refusal,
  text,
} from './http.ts'
import { agentOf, assertReady, conversationOf, organizationOf, type Service, userOf } from './service.ts'
import type { StoredRequest } from './requests.ts'

/** What agents ask, and the answers of the people. */
export function addRequestRoutes(api: Api, service: Service): void {
  const { requests } = service
  const list = `${orletPath}/interactions`
  const one = `${list}/:request`

  const find = (c: Call, conversationId: string, id = c.req.param('request') ?? '') => {
    const agent = agentOf(service, c)
    const request = requests.find(agent, conversationOf(agent, conversationId), id)
    if (!request) throw new Refusal(404, 'The request does not exist.')
    return request
  }

  /** Carries out a change once for its key, and only on the revision that the person saw. */
  const change = (
    c: Call,
    body: { conversation_id: string; expected_revision: number },
    action: (request: StoredRequest) => void,
  ) => {
    const key = idempotencyKey(c)
    const request = find(c, body.conversation_id)
    const fingerprint = JSON.stringify([request.id, body])
    const earlier = requests.accepted.get(key)
    if (earlier) {
      if (earlier.fingerprint === fingerprint) return json(earlier.request)
      throw new Refusal(409, 'This answer was already sent with other content.')
    }
    if (request.status !== 'awaiting_input')
      throw new Refusal(409, 'Somebody has answered this already.', { interaction: request })
    if (request.revision !== body.expected_revision)
      throw new Refusal(409, 'The agent has changed this request. Look at it again.', { interaction: request })
    action(request)
    requests.accepted.set(key, { fingerprint, request })
    return json(request)
  }

  const head = { conversation_id: text, expected_revision: z.number().int().min(1) }

  api.get(list, (c) => {
    const query = readQuery(c, { conversation_id: text, 'ids[]': z.array(text).min(1).max(50).optional() })
    const agent = agentOf(service, c)
    assertReady(agent)
    const conversation = conversationOf(agent, query.conversation_id)
    const ids = query['ids[]']
    const interactions = ids
      ? ids.flatMap((id) => requests.find(agent, conversation, id) ?? [])
      : requests.offers(agent, conversation)
    return json({ interactions })
  })

  api.get(one, (c) => json(find(c, readQuery(c, { conversation_id: text }).conversation_id)))

  api.post(`${one}/responses`, async (c) => {
    const body = await readBody(c, { ...head, answer: z.looseObject({ confirmed: z.boolean() }) })
    return change(c, body, (request) => {
      if (!request.capabilities.can_respond) throw new Refusal(403, 'You may not answer this request.')
      const errors = requests.answer(request, userOf(service, c), body.answer)
      if (errors) throw new Refusal(422, 'Some of it is not right yet.', { field_errors: errors })
    })
  })

  api.post(`${one}/cancel`, async (c) => change(c, await readBody(c, head), requests.cancel))

  api.post(`${one}/connect`, async (c) => {
    const body = await readBody(c, head)
    const request = find(c, body.conversation_id)
    if (request.revision !== body.expected_revision) throw new Refusal(409, 'The request has changed.')
    requests.connect(request)
    return json({
      interaction: request,
      redirect_url: `https://connect.quillmar.example/authorize?request=${request.id}`,
    })
  })

  api.get('/api/slack/install', (c) => c.html(resultPage('Slack', 'Here people add the application to Slack.')))

  const runs = new Map<string, number>()
  api.get(`${organizationPath}/verification/projects/:project/runs/:run/card`, (c) => {
    organizationOf(service, c)
    const id = c.req.param('run')
    const begun = runs.get(id) ?? Date.now()
    runs.set(id, begun)
    const finished = Math.min(4, Math.floor((Date.now() - begun) / 3000))
    return json({
      run: {
        id,
        title: 'Buy a ticket on four phones',
        state: finished < 4 ? 'running' : 'completed',
        ...(finished === 4 && { outcome: 'passed' }),
        progress: { finished, total: 4 },
        cleanup_state: 'done',
      },
      project: { name: 'Tern booking' },
      web_path: `/tern/ostrel/projects/${c.req.param('project')}/runs/${id}`,
    })
  })

  api.get('/_requests', () => json(requests.counts()))

  api.post('/_requests', async (c) => {
    const { id, ...changes } = await readBody(c, {
      id: text,
      payload: z.looseObject({}).optional(),
      status: text.optional(),
      capabilities: z.looseObject({}).optional(),
    })
    requests.change(id, changes)
    return json({})
  })
}
