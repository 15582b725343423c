import { z } from 'zod'
import { type Api, json, orletPath, readBody, Refusal, text } from './http.ts'
import { agentOf, type Service } from './service.ts'
import { type Agent, type Attachment, newId } from './workspace.ts'

const partSize = 1024 * 1024
const largestFile = 2 * 1024 ** 3

export function addAttachmentRoutes(api: Api, service: Service): void {
  const { attachments } = service.workspace
  const partCount = ({ byteSize }: Attachment) => Math.ceil(byteSize / partSize)
  const find = (agent: Agent, id: string): Attachment => {
    const attachment = attachments.get(id)
    if (attachment?.agentId !== agent.id) throw new Refusal(404, 'The upload does not exist.')
    return attachment
  }

  api.post(`${orletPath}/attachments`, async (c) => {
    const file = await readBody(c, {
      file_name: text.min(1),
      content_type: text.min(1),
      byte_size: z.number().int().min(1).max(largestFile),
    })
    const attachment: Attachment = {
      id: newId('attachment'),
      agentId: agentOf(service, c).id,
      fileName: file.file_name,
      contentType: file.content_type,
      byteSize: file.byte_size,
      parts: new Map(),
      ready: false,
    }
    attachments.set(attachment.id, attachment)
    return json({ id: attachment.id, part_size: partSize, part_count: partCount(attachment) }, 201)
  })

  api.put(`${orletPath}/attachments/:attachment/parts/:index`, async (c) => {
    const attachment = find(agentOf(service, c), c.req.param('attachment'))
    const index = Number(c.req.param('index'))
    const expected = Math.min(partSize, attachment.byteSize - index * partSize)
    const bytes = new Uint8Array(await c.req.arrayBuffer())
    if (!Number.isInteger(index) || index < 0 || bytes.length !== expected)
      throw new Refusal(422, `Part ${index} must have ${expected} bytes.`)
    attachment.parts.set(index, bytes)
    return json({})
  })

  api.post(`${orletPath}/attachments/:attachment/complete`, async (c) => {
    await readBody(c, {})
    const attachment = find(agentOf(service, c), c.req.param('attachment'))
    if (attachment.parts.size !== partCount(attachment)) throw new Refusal(422, 'Parts of the file are missing.')
    attachment.ready = true
    return json({ id: attachment.id, status: 'ready' })
  })
}

/** The whole file, whatever the order in which its parts came. */
export function attachmentBytes({ parts }: Attachment): Uint8Array {
  return Buffer.concat([...parts].toSorted(([a], [b]) => a - b).map(([, bytes]) => bytes))
}
