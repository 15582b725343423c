import { isBlank } from '#shared/checks.ts'
import { attachmentSendBlocker } from '../api/attachments.ts'
import { inputAttachmentPayload } from './input-attachments.ts'
import type { ComposerInput, DeliveryApi, PendingInput, SendOptions } from './types.ts'

/** A held input goes out again as it is, so that a retry names the same key and says the same. */
export function preparePendingInput(
  held: PendingInput | null | undefined,
  input: ComposerInput,
  maySend: boolean,
  makeKey: () => string = () => crypto.randomUUID(),
): PendingInput {
  if (held) {
    const isSamePlace =
      held.organizationId === input.organizationId &&
      held.agentId === input.agentId &&
      held.conversationId === input.conversationId
    if (!isSamePlace) throw new Error('This pending message belongs to another agent or conversation.')
    return held
  }
  if (!maySend) throw new Error('Messaging is unavailable for this agent. Reload to check access.')
  if (isBlank(input.text) && !input.attachments?.length) throw new Error('Write a message first.')
  const blocker = attachmentSendBlocker(input.attachments)
  if (blocker) throw new Error(blocker)
  return { ...input, key: makeKey() }
}

export interface ClientTime {
  readonly time_zone: string
  /** The local wall-clock time with its offset. */
  readonly at: string
}

const padded = (value: number, digits = 2): string => String(value).padStart(digits, '0')

export function clientTime(
  date: Date = new Date(),
  timeZone: string | undefined = Intl.DateTimeFormat().resolvedOptions().timeZone,
): ClientTime | null {
  if (!timeZone) return null
  const day = [date.getFullYear(), padded(date.getMonth() + 1), padded(date.getDate())].join('-')
  const time = [date.getHours(), date.getMinutes(), date.getSeconds()].map((part) => padded(part)).join(':')
  const minutesWest = date.getTimezoneOffset()
  const offset = `${padded(Math.floor(Math.abs(minutesWest) / 60))}:${padded(Math.abs(minutesWest) % 60)}`
  return {
    time_zone: timeZone,
    at: `${day}T${time}.${padded(date.getMilliseconds(), 3)}${minutesWest > 0 ? '-' : '+'}${offset}`,
  }
}

export function sendInput(
  api: DeliveryApi,
  input: PendingInput,
  options?: SendOptions,
  clock: () => ClientTime | null = clientTime,
): Promise<unknown> {
  const body = {
    conversation_id: input.conversationId,
    text: input.text,
    requester_membership_id: input.requesterMembershipId,
    ...inputAttachmentPayload(input.attachments),
    speed: input.speed,
    model_policy: input.modelPolicy,
    browser_context: input.browserContext,
    client_time: clock(),
  }
  const present = Object.fromEntries(Object.entries(body).filter(([, value]) => value !== undefined && value !== null))
  const { organizationId, agentId, key } = input
  return api.send({ organizationId, agentId, key, body: present, ...options })
}
