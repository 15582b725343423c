import { hasOnlyMembers, isObject, jsonBytes } from '#shared/checks.ts'
import type { RelayTarget } from '#ui/state/api/relay-page.ts'
import type { TextStorage } from '../lasting-storage.ts'

/** The tools that send a message, with the argument that names its place. */
const targetArguments: Readonly<Record<string, string>> = {
  'message.dm.send': 'to',
  'message.post': 'channel',
  'message.reply': 'message_id',
  'quillmar.dm.send': 'conversation_id',
}
const steerableTools = ['message.dm.send', 'message.post']

export const maxMessageLength = 65_536
const maxStoredLength = 400_000
const maxKept = 100

export interface MessageOwner {
  readonly organizationId: string
  readonly agentId: string
  readonly requesterId: string
  readonly scope: string
}

export interface MessageIntent {
  readonly requester_id: string
  /** The same on every try, so that the message arrives once. */
  readonly key: string
  readonly name: string
  readonly arguments: Readonly<Record<string, string>>
}

export const receiptStates = ['pending', 'running', 'completed', 'uncertain'] as const
export interface MessageReceipt {
  readonly id: string
  readonly state: (typeof receiptStates)[number]
}

export interface MessageRecord {
  readonly text: string
  /** May interrupt the task that is under way. */
  readonly mode?: 'steer'
  /** What was sent, from the first try until it is confirmed. */
  readonly intent: MessageIntent | null
  readonly receipt: MessageReceipt | null
}

export type SentMessage = MessageRecord & { readonly intent: MessageIntent }

export const emptyMessage: MessageRecord = { text: '', intent: null, receipt: null }

export interface MessageDraftStore {
  read(): MessageRecord
  save(record: MessageRecord): void
  clear(): void
  prepare(text: string, key: string, mode?: 'steer'): SentMessage
  /** Messages that were put aside before they were confirmed. */
  kept(): readonly SentMessage[]
  /** Puts the current message aside, so that another one can be written. */
  keep(): void
  /** Takes in a new receipt of such a message; a completed one goes. */
  updateKept(record: SentMessage): void
}

const notRestored = 'This saved message could not be restored. Keep it for recovery before sending again.'

/** The message to one place of the relay. It stays until its delivery is confirmed. */
export function relayMessageDraftStore(
  storage: TextStorage,
  owner: MessageOwner,
  destination: RelayTarget,
): MessageDraftStore {
  const { name, target } =
    typeof destination === 'string' ? { name: 'message.dm.send', target: destination } : destination
  const argument = Object.hasOwn(targetArguments, name) ? targetArguments[name] : undefined
  if (!argument || !target || target.length > 200) throw new Error('Choose a Relay destination.')

  const place = name === 'message.dm.send' ? target : [name, target]
  const storageKey = JSON.stringify([
    'quillmar-relay-message-v1',
    owner.organizationId,
    owner.agentId,
    owner.requesterId,
    owner.scope,
    place,
  ])

  const argumentsOf = ({ text, mode }: Pick<MessageRecord, 'text' | 'mode'>) => ({
    [argument]: target,
    text,
    ...(mode && { mode }),
  })

  const isIntent = (value: unknown, record: MessageRecord): boolean => {
    if (!isObject(value) || !isObject(value.arguments)) return false
    const expected: Record<string, string> = argumentsOf(record)
    return (
      value.requester_id === owner.requesterId &&
      value.name === name &&
      typeof value.key === 'string' &&
      value.key.length >= 1 &&
      value.key.length <= 200 &&
      hasOnlyMembers(value.arguments, Object.keys(expected)) &&
      Object.entries(expected).every(([key, text]) => (value.arguments as Record<string, unknown>)[key] === text)
    )
  }

  function check(value: unknown): MessageRecord {
    const record = value as MessageRecord
    const isValid =
      isObject(value) &&
      typeof value.text === 'string' &&
      value.text.length <= maxMessageLength &&
      (value.mode === undefined || (value.mode === 'steer' && steerableTools.includes(name))) &&
      (value.intent === null || isIntent(value.intent, record)) &&
      (value.receipt === null || (value.intent !== null && isReceipt(value.receipt)))
    if (!isValid) throw new Error(notRestored)
    return record
  }

  function parse(json: string): unknown {
    if (json.length > maxStoredLength) throw new Error('This saved message could not be restored.')
    try {
      return JSON.parse(json)
    } catch (error) {
      throw new Error(notRestored, { cause: error })
    }
  }

  const read = () => {
    const json = storage.getItem(storageKey)
    return json === null ? emptyMessage : check(parse(json))
  }
  const save = (record: MessageRecord) => storage.setItem(storageKey, JSON.stringify(check(record)))
  const clear = () => storage.removeItem(storageKey)

  const keptKey = `${storageKey}:kept`
  const kept = (): SentMessage[] => {
    const json = storage.getItem(keptKey)
    const list = json === null ? [] : parse(json)
    if (!Array.isArray(list)) throw new Error(notRestored)
    return list.map((record) => check(record) as SentMessage)
  }
  const writeKept = (list: readonly SentMessage[]) => {
    const json = JSON.stringify(list)
    if (list.length > maxKept || json.length > maxStoredLength)
      throw new Error('Check the messages that you put aside before you start another one.')
    if (list.length === 0) storage.removeItem(keptKey)
    else storage.setItem(keptKey, json)
  }

  return {
    read,
    save,
    clear,
    kept,

    prepare(text, key, mode) {
      if (text.trim() === '') throw new Error('Write a message first.')
      const written = { text, ...(mode && { mode }) }
      const intent = { requester_id: owner.requesterId, key, name, arguments: argumentsOf(written) }
      if (jsonBytes(intent.arguments) > maxMessageLength)
        throw new Error('This message is too long. Shorten it before sending.')
      return check({ ...written, intent, receipt: null }) as SentMessage
    },

    keep() {
      const record = read()
      if (!record.intent) return
      writeKept([...kept(), record as SentMessage])
      clear()
    },

    updateKept(record) {
      const list = kept().map((one) => (one.intent.key === record.intent.key ? record : one))
      writeKept(list.filter(({ receipt }) => receipt?.state !== 'completed'))
    },
  }
}

export function isReceipt(value: unknown): value is MessageReceipt {
  return (
    isObject(value) &&
    typeof value.id === 'string' &&
    /^agent_relay_operation_[A-Za-z0-9_-]{1,160}$/.test(value.id) &&
    (receiptStates as readonly unknown[]).includes(value.state)
  )
}
