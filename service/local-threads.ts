import { z } from 'zod'
import { type Api, json, optionalText, orletPath, readBody, readQuery, text } from './http.ts'
import { agentOf, type Service } from './service.ts'

/** Threads of coding agents on a person's computer. */
export function addLocalThreadRoutes(api: Api, service: Service): void {
  const { computer } = service
  const path = `${orletPath}/local_threads/:thread`

  api.get(path, (c) => {
    const thread = computer.thread(agentOf(service, c).id, c.req.param('thread'))
    const isThere = thread.status !== 'offline'
    return json({
      thread: {
        device_id: thread.deviceId,
        device_name: thread.deviceName,
        provider: thread.provider,
        native_thread_id: `native_${thread.id}`,
        title: thread.title,
        can_send: isThere && thread.canEnd,
        can_interrupt: isThere,
        can_end: isThere && thread.canEnd,
        relay_disconnected_at: null,
        task_configured: thread.taskResults !== undefined,
        ...(thread.relayName && {
          relay_participant: {
            name: thread.relayName,
            scope_key: 'relay_scope_1',
            source_operation_id: `device_control_operation_${thread.id}`,
            management_actions: [
              {
                name: 'agent.rename',
                arguments: { expected_version: 1, source_operation_id: `device_control_operation_${thread.id}` },
                defaults: { name: thread.relayName },
              },
            ],
          },
        }),
      },
    })
  })

  api.post(`${path}/operations`, async (c) => {
    const body = await readBody(c, { key: text, action: text, arguments: z.looseObject({}) })
    const thread = computer.thread(agentOf(service, c).id, c.req.param('thread'))
    return json({ operation: computer.command(thread, body) })
  })

  api.get(`${path}/operations/:operation`, (c) => {
    const thread = computer.thread(agentOf(service, c).id, c.req.param('thread'))
    return json({ operation: computer.findCommand(thread.id, c.req.param('operation')) })
  })

  api.get(`${path}/task`, (c) => {
    readQuery(c, { limit: text, cursor: optionalText })
    const { taskResults = [] } = computer.thread(agentOf(service, c).id, c.req.param('thread'))
    return json({
      task: {
        state: taskResults.length > 0 ? 'in_progress' : 'awaiting_result',
        results: taskResults,
        next_cursor: null,
      },
    })
  })
}
