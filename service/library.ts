import { createHash } from 'node:crypto'
import { z } from 'zod'
import { type Api, json, optionalText, orletPath, pageOf, readBody, readQuery, Refusal } from './http.ts'
import { agentOf, type Service } from './service.ts'
import type { LibraryFile } from './workspace.ts'

const pageSize = 20
const cursorOnly = { cursor: optionalText }

const fileRecord = ({ id, name, type, bytes, createdAt }: LibraryFile) => ({
  id,
  name,
  filename: name,
  content_type: type,
  byte_size: bytes.length,
  checksum_sha256: createHash('sha256').update(bytes).digest('hex'),
  created_at: createdAt,
})

/** What an agent made and what it does by itself. */
export function addLibraryRoutes(api: Api, service: Service): void {
  api.get(`${orletPath}/library`, (c) => {
    const { items, next } = pageOf(agentOf(service, c).library, readQuery(c, cursorOnly).cursor, pageSize)
    return json({ items: items.map(fileRecord), pagination: { next } })
  })

  api.get(`${orletPath}/library/:file/download`, (c) => {
    const file = agentOf(service, c).library.find(({ id }) => id === c.req.param('file'))
    if (!file) throw new Refusal(404, 'The file does not exist.')
    return new Response(Buffer.from(file.bytes), {
      headers: {
        'Content-Type': file.type,
        'Content-Disposition': `attachment; filename*=UTF-8''${encodeURIComponent(file.name)}`,
      },
    })
  })

  api.get(`${orletPath}/pull_requests`, (c) => {
    const { items, next } = pageOf(agentOf(service, c).pullRequests, readQuery(c, cursorOnly).cursor, pageSize)
    return json({ items, next_cursor: next })
  })

  api.get(`${orletPath}/routines`, (c) => {
    const agent = agentOf(service, c)
    const { items, next } = pageOf(agent.routines, readQuery(c, cursorOnly).cursor, pageSize)
    return json({ can_manage: agent.canManage, routines: items, next_cursor: next })
  })

  api.post(`${orletPath}/routines/:routine`, async (c) => {
    const { enabled } = await readBody(c, { enabled: z.boolean() })
    const routine = agentOf(service, c).routines.find(({ id }) => id === c.req.param('routine'))
    if (!routine) throw new Refusal(404, 'The routine does not exist.')
    routine.enabled = enabled
    return json({ routine, can_manage: agentOf(service, c).canManage })
  })
}
