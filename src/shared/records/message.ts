import { isBoundedList, isIdText, isObject, isOneOf, type JsonObject } from '../checks.ts'
import { type InlineImageType, isInlineImageType } from '../inline-media.ts'
import { type MessagePart, normalizeMessagePart, type ReadCardSpec } from './message-part.ts'
import { isName, normalizeThreadMessage, type ThreadMessage } from './thread-link.ts'

const messageRoles = ['user', 'assistant', 'tool', 'system'] as const

export interface MessageSender {
  id: string
  name: string
  avatar_url?: string | null
}

/** The local program on a person's device that a message came through. */
export interface RelaySource {
  provider: 'codex' | 'claude'
  device_name: string
}

export interface MessageImage {
  index: number
  filename: string
  mime_type: InlineImageType
}

export interface ConversationMessage {
  id: string
  role: (typeof messageRoles)[number]
  text: string
  inherited_context?: true
  run_id?: string
  created_at?: string
  /** The message is queued and not yet sent to the agent. */
  delivery?: 'waiting'
  execution_run_id?: string
  thread_messages?: ThreadMessage[]
  sender?: MessageSender
  relay_source?: RelaySource
  images?: MessageImage[]
  files?: { filename: string }[]
  schema_version?: 1
  parts?: MessagePart[]
}

function senderOf(value: unknown): MessageSender | null {
  if (!isObject(value)) return null
  const { id, name, avatar_url } = value
  if (!isIdText(id) || !isName(name, 1024)) return null
  return { id, name, ...((typeof avatar_url === 'string' || avatar_url === null) && { avatar_url }) }
}

function relaySourceOf(value: unknown): RelaySource | null {
  if (!isObject(value)) return null
  const { provider, device_name } = value
  if ((provider !== 'codex' && provider !== 'claude') || !isName(device_name, 200)) return null
  return { provider, device_name }
}

function threadMessagesOf(value: unknown): ThreadMessage[] | null {
  if (!Array.isArray(value) || value.length === 0 || value.length > 10) return null
  const kept = value.map(normalizeThreadMessage).filter((message) => message !== null)
  return kept.length === value.length ? kept : null
}

function imagesOf(list: unknown[]): MessageImage[] {
  return list.flatMap((value) => {
    if (!isObject(value)) return []
    const { index, filename, mime_type } = value
    const isIndex = Number.isInteger(index) && (index as number) >= 0 && (index as number) <= 7
    if (!isIndex || typeof filename !== 'string' || !isInlineImageType(mime_type)) return []
    return [{ index: index as number, filename, mime_type }]
  })
}

/** As many as the person can attach to one message. */
const mostFiles = 20

function filesOf(list: unknown[]): { filename: string }[] {
  return list
    .flatMap((value) => {
      const filename = isObject(value) ? value.filename : null
      return typeof filename === 'string' && filename !== '' ? [{ filename }] : []
    })
    .slice(0, mostFiles)
}

function userMembers(value: JsonObject): Partial<ConversationMessage> {
  const { delivery, execution_run_id } = value
  const thread_messages = threadMessagesOf(value.thread_messages)
  const sender = senderOf(value.sender)
  const relay_source = sender && relaySourceOf(value.relay_source)
  return {
    ...(delivery === 'waiting' && { delivery }),
    ...(isIdText(execution_run_id) && { execution_run_id }),
    ...(thread_messages && { thread_messages }),
    ...(sender && { sender }),
    ...(relay_source && { relay_source }),
  }
}

function baseMessage(value: JsonObject): ConversationMessage | null {
  const { id, role, text, run_id, created_at, images, files } = value
  if (typeof id !== 'string' || id === '' || !isOneOf(messageRoles, role)) return null
  return {
    id,
    role,
    text: typeof text === 'string' ? text : '',
    ...(value.inherited_context === true && { inherited_context: true }),
    ...(typeof run_id === 'string' && { run_id }),
    ...(typeof created_at === 'string' && { created_at }),
    ...(role === 'user' && userMembers(value)),
    ...(Array.isArray(images) && { images: imagesOf(images) }),
    ...(Array.isArray(files) && { files: filesOf(files) }),
  }
}

/** Every part, or null when one of them is refused or repeats an id. */
function partsOf(value: unknown, readCardSpec: ReadCardSpec): MessagePart[] | null {
  if (!isBoundedList(value, 64, isObject) || value.length === 0) return null
  const parts: MessagePart[] = []
  const ids = new Set<string>()
  for (const item of value) {
    const part = normalizeMessagePart(item, readCardSpec)
    if (!part || ids.has(part.id)) return null
    ids.add(part.id)
    parts.push(part)
  }
  return parts
}

/** Null without an id or a role. Whatever else cannot be read leaves a message that says so. */
function readMessage(value: unknown, readCardSpec: ReadCardSpec): ConversationMessage | null {
  const message = isObject(value) ? baseMessage(value) : null
  if (!message) return null
  const { schema_version, parts: receivedParts, text } = value as JsonObject
  if (schema_version === undefined && receivedParts === undefined && typeof text === 'string') return message
  const parts = schema_version === 1 ? partsOf(receivedParts, readCardSpec) : null
  if (parts) return { ...message, schema_version: 1, parts }
  return { ...message, text: message.text || 'Unsupported message content.' }
}

const invalidMessage = () => new Error('Invalid conversation message')

export function normalizeMessage(value: unknown, readCardSpec: ReadCardSpec): ConversationMessage {
  const message = readMessage(value, readCardSpec)
  if (!message) throw invalidMessage()
  return message
}

/** One message that cannot be read must not take the others with it. */
export function normalizeMessages(list: unknown, readCardSpec: ReadCardSpec): ConversationMessage[] {
  if (!Array.isArray(list)) throw invalidMessage()
  return list.map((value) => readMessage(value, readCardSpec)).filter((message) => message !== null)
}
