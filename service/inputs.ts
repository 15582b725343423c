import { attachmentBytes } from './attachments.ts'
import { z } from 'zod'
import {
  type Api,
  type Call,
  idempotencyKey,
  json,
  optionalText,
  orletPath,
  readBody,
  readQuery,
  Refusal,
  text,
} from './http.ts'
import { type AcceptedInput, agentOf, assertReady, conversationOf, inputKey, type Service, userOf } from './service.ts'
import { type Agent, type Attachment, type Conversation, type Message, newId, type User } from './workspace.ts'

const inputMembers = {
  conversation_id: text,
  text: z.string(),
  requester_membership_id: optionalText,
  attachment_ids: z.array(text).min(1).max(20).optional(),
  attachments: z
    .array(z.looseObject({ content: text }))
    .min(1)
    .max(20)
    .optional(),
  speed: optionalText,
  model_policy: z.looseObject({}).optional(),
  browser_context: z.looseObject({}).optional(),
  client_time: z.strictObject({ time_zone: text, at: text }).optional(),
}
type Input = z.infer<z.ZodObject<typeof inputMembers>>

const imageTypes = new Set(['image/png', 'image/jpeg', 'image/webp', 'image/gif', 'image/avif'])

export function addInputRoutes(api: Api, service: Service): void {
  const { accepted } = service
  const acceptedKey = (c: Call, agent: Agent) => inputKey(agent, idempotencyKey(c))

  const receipt = ({ conversation, run, command }: AcceptedInput) =>
    command ?? {
      conversation_id: conversation.id,
      status: run!.status,
      run_id: run!.run_id,
      delivery_status: service.runs.isHeld(conversation, run!) ? 'waiting' : 'delivered',
      error: run!.error ?? null,
      code: null,
    }

  const attachmentsOf = (agent: Agent, ids: readonly string[] = []) =>
    ids.map((id) => {
      const attachment = service.workspace.attachments.get(id)
      if (attachment?.agentId !== agent.id || !attachment.ready)
        throw new Refusal(422, 'A file is missing. Attach it again.', {
          errors: { attachment_ids: [`Unknown: ${id}`] },
        })
      return attachment
    })

  const messageOf = (user: User, input: Input, files: readonly Attachment[]): Message => {
    const id = newId('msg')
    const images = files.filter(({ contentType }) => imageTypes.has(contentType)).slice(0, 8)
    const others = files.filter((file) => !images.includes(file))
    service.workspace.images.set(
      id,
      images.map((file) => ({ type: file.contentType, bytes: attachmentBytes(file) })),
    )
    return {
      id,
      role: 'user',
      text: input.text,
      created_at: new Date().toISOString(),
      sender: { id: user.id, name: user.name, avatar_url: user.picture_url },
      ...(images.length > 0 && {
        images: images.map(({ fileName, contentType }, index) => ({
          index,
          filename: fileName,
          mime_type: contentType,
        })),
      }),
      ...(others.length > 0 && { files: others.map(({ fileName }) => ({ filename: fileName })) }),
    }
  }

  const runCommand = (agent: Agent, conversation: Conversation, written: string): object | null => {
    if (written.trim().toLowerCase() !== '/stop') return null
    const stopped = service.runs.stop(agent, conversation)
    return {
      conversation_id: conversation.id,
      status: 'completed',
      aborted: stopped.length > 0,
      aborted_run_ids: stopped,
      ...(stopped.length === 0 && { warning: 'Nothing was running.' }),
    }
  }

  api.post(`${orletPath}/inputs`, async (c) => {
    const agent = agentOf(service, c)
    const key = acceptedKey(c, agent)
    const input = await readBody(c, inputMembers)
    // The time of sending is new with every try.
    const fingerprint = JSON.stringify({ ...input, client_time: undefined })
    const earlier = accepted.get(key)
    if (earlier) {
      if (earlier.fingerprint === fingerprint) return json(receipt(earlier))
      throw new Refusal(409, 'This message was already sent with other content.', { code: 'input_key_conflict' })
    }
    if (agent.status !== 'active') throw new Refusal(403, `${agent.name} is ${agent.status}.`)
    assertReady(agent)
    const conversation = conversationOf(agent, input.conversation_id)
    if (input.text.trim() === '' && !input.attachment_ids && !input.attachments)
      throw new Refusal(422, 'Write a message first.', { errors: { text: ['is blank'] } })
    const files = attachmentsOf(agent, input.attachment_ids)
    const command = runCommand(agent, conversation, input.text)
    const run = command ? null : service.runs.accept(agent, conversation, messageOf(userOf(service, c), input, files))
    const made = { fingerprint, conversation, run, command }
    accepted.set(key, made)
    return json(receipt(made))
  })

  api.get(`${orletPath}/input_delivery`, (c) => {
    readQuery(c, { conversation_id: text, requester_membership_id: optionalText })
    const found = accepted.get(acceptedKey(c, agentOf(service, c)))
    if (!found) throw new Refusal(404, 'No such message.')
    return json(receipt(found))
  })
}
