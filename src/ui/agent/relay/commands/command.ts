import { dequal } from 'dequal/lite'
import { hasOnlyMembers, isBlank, isObject, isSafeCount, type JsonObject } from '#shared/checks.ts'
import { isReceipt, type MessageReceipt } from '../messages/message-draft.ts'
import { relayFormOf } from './forms.ts'

/** Where commands are given: the kind of place, and which one it is. */
export type RelayPlace = readonly [kind: 'native' | 'channels' | 'conversations' | 'channel' | 'group', target: string]

/** A command that the service offers. */
export interface RelayAction {
  readonly name: string
  readonly arguments: JsonObject
  readonly defaults?: Readonly<Record<string, string>>
}

export interface RelayIntent {
  readonly requester_id: string
  /** The same on every try. */
  readonly key: string
  readonly name: string
  readonly arguments: JsonObject
}

export interface RelayCommand {
  readonly action: RelayAction
  /** What is typed, by field. */
  readonly values: Readonly<Record<string, string>>
  readonly intent: RelayIntent | null
  readonly receipt: MessageReceipt | null
}

export type SentCommand = RelayCommand & { readonly intent: RelayIntent }

const notRestored = 'This saved Relay command could not be restored. Keep it for recovery.'

/** What the service offers, as far as this program knows it. */
export function readRelayAction(value: JsonObject): RelayAction | null {
  const { name, arguments: given, defaults } = value
  if (typeof name !== 'string' || !relayFormOf(name) || !isObject(given)) return null
  const texts = isObject(defaults)
    ? Object.fromEntries(
        Object.entries(defaults).filter((entry): entry is [string, string] => typeof entry[1] === 'string'),
      )
    : null
  return { name, arguments: given, ...(texts && { defaults: texts }) }
}

export function isAllowed({ name, arguments: given }: RelayAction, [kind, target]: RelayPlace): boolean {
  if (!relayFormOf(name)) return false
  switch (kind) {
    case 'native':
      return (
        name === 'agent.rename' &&
        hasOnlyMembers(given, ['expected_version', 'source_operation_id']) &&
        isSafeCount(given.expected_version) &&
        given.source_operation_id === target
      )
    case 'channels':
      return name === 'channel.create' && dequal(given, {})
    case 'conversations':
      return name === 'message.dm.send_group' && dequal(given, {})
    case 'channel':
      return name.startsWith('channel.') && target !== '' && dequal(given, { channel: target })
    case 'group':
      return name.startsWith('quillmar.dm.') && target !== '' && dequal(given, { conversation_id: target })
  }
}

const namesIn = (text: string) =>
  text
    .split(/[,\n]/)
    .map((name) => name.trim())
    .filter(Boolean)

/** The arguments that the form stands for. Fails with a sentence about what is missing. */
export function buildArguments({ action, values }: Pick<RelayCommand, 'action' | 'values'>): JsonObject {
  const built: JsonObject = { ...action.arguments }
  for (const { key, label, isRequired } of relayFormOf(action.name)?.fields ?? []) {
    const value = values[key] ?? ''
    if (isRequired && isBlank(value)) throw new Error(`Enter ${label.toLowerCase()}.`)
    if (key === 'participants') built[key] = namesIn(value)
    else if (value !== '' || key === 'topic') built[key] = value
  }
  return built
}

function isIntent(value: unknown, command: RelayCommand, requesterId: string): value is RelayIntent {
  if (!isObject(value)) return false
  try {
    return (
      value.requester_id === requesterId &&
      value.name === command.action.name &&
      typeof value.key === 'string' &&
      value.key.length >= 1 &&
      value.key.length <= 200 &&
      dequal(value.arguments, buildArguments(command))
    )
  } catch {
    return false
  }
}

/** A saved command counts only when all of it fits together. */
export function checkCommand(value: unknown, place: RelayPlace, requesterId: string): RelayCommand {
  const command = value as RelayCommand
  const isWhole =
    isObject(value) &&
    isObject(value.action) &&
    typeof value.action.name === 'string' &&
    isObject(value.action.arguments) &&
    isAllowed(command.action, place) &&
    isObject(value.values) &&
    Object.entries(value.values).every(([key, text]) => {
      const field = relayFormOf(command.action.name)?.fields.find((one) => one.key === key)
      return field !== undefined && typeof text === 'string' && text.length <= field.limit
    }) &&
    (value.intent === null || isIntent(value.intent, command, requesterId)) &&
    (value.receipt === null || (value.intent !== null && isReceipt(value.receipt)))
  if (!isWhole) throw new Error(notRestored)
  return command
}
