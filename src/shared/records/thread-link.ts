import { isBlank, isIdText, isObject } from '../checks.ts'

/** Leads to another conversation inside the program. */
export interface ThreadLink {
  href: string
  thread: { agent_id: string; conversation_id: string }
}

/** A message or a report that another conversation sent into this one. */
export interface ThreadMessage extends Partial<ThreadLink> {
  kind: 'message' | 'report'
  title: string
  summary?: string
  body?: string
}

/** The conversation that a tool call created or wrote to. */
export interface ToolThread extends Partial<ThreadLink> {
  kind: 'created' | 'sent'
  title: string
}

/** Not blank, measured in UTF-16 units. */
export function isName(value: unknown, maxUnits: number): value is string {
  return typeof value === 'string' && value.length <= maxUnits && !isBlank(value)
}

function isInAppPath(value: unknown): value is string {
  return typeof value === 'string' && value.length <= 2048 && /^\/(?!\/)[^\s\\]*$/.test(value)
}

/** The link members of a received record, or no members when they do not make up a link. */
export function normalizeThreadLink(value: unknown): ThreadLink | Record<never, never> {
  if (!isObject(value) || !isInAppPath(value.href) || !isObject(value.thread)) return {}
  const { agent_id, conversation_id } = value.thread
  if (!isIdText(agent_id)) return {}
  if (typeof conversation_id !== 'string' || conversation_id === '' || conversation_id.length > 519) return {}
  return { href: value.href, thread: { agent_id, conversation_id } }
}

export function normalizeThreadMessage(value: unknown): ThreadMessage | null {
  if (!isObject(value)) return null
  const { kind, title, summary, body } = value
  if ((kind !== 'message' && kind !== 'report') || !isName(title, 1024)) return null
  return {
    kind,
    title,
    ...normalizeThreadLink(value),
    ...(typeof summary === 'string' && { summary }),
    ...(typeof body === 'string' && { body }),
  }
}

/** The member `thread` of a tool activity, or no member when the received one is not valid. */
export function normalizeToolThread(value: unknown): { thread?: ToolThread } {
  if (!isObject(value)) return {}
  const { kind, title } = value
  if ((kind !== 'created' && kind !== 'sent') || !isName(title, 1024)) return {}
  return { thread: { kind, title, ...normalizeThreadLink(value) } }
}
