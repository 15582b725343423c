import { z } from 'zod'
import { type Api, json, orletPath, readBody, Refusal, text } from './http.ts'
import { agentOf, type Service } from './service.ts'
import { newId } from './workspace.ts'

interface Operation {
  readonly id: string
  readonly key: string
  readonly action: string
  state: 'queued' | 'claimed' | 'completed'
  result: object | null
}

const nextState = { queued: 'claimed', claimed: 'completed', completed: 'completed' } as const

/** Commands for threads on a person's computer; each look moves them on by one step. */
export function addLocalThreadRoutes(api: Api, service: Service): void {
  const operations = new Map<string, Operation>()
  const path = `${orletPath}/local_threads/:thread/operations`

  api.post(path, async (c) => {
    const body = await readBody(c, { key: text, action: text, arguments: z.looseObject({}) })
    agentOf(service, c)
    const earlier = [...operations.values()].find(({ key }) => key === body.key)
    if (earlier) return json({ operation: earlier })
    const operation: Operation = {
      id: newId('device_control_operation'),
      key: body.key,
      action: body.action,
      state: 'queued',
      result: null,
    }
    operations.set(operation.id, operation)
    return json({ operation })
  })

  api.get(`${path}/:operation`, (c) => {
    agentOf(service, c)
    const operation = operations.get(c.req.param('operation'))
    if (!operation) throw new Refusal(404, 'The command does not exist.')
    operation.state = nextState[operation.state]
    if (operation.state === 'completed')
      operation.result = { ok: true, action: operation.action, data: { status: 'done' } }
    return json({ operation })
  })
}
