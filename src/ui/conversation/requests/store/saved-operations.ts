import { hasOnlyMembers, isBoundedList, isIdentifier, isObject, type JsonObject } from '#shared/checks.ts'
import { parseJson } from '#shared/readers.ts'
import type { InteractionAnswer } from '#shared/records/interaction-response.ts'
import { skillNameList } from '#shared/records/skill-bundle.ts'
import type { InteractionSelection, SavedInteractionOperation } from './types.ts'

export type SavedOperations = ReadonlyMap<string, SavedInteractionOperation>

/** Keeps the answers that nobody has confirmed yet, so that a restart can finish them. */
export interface OperationsSlot {
  read(): SavedOperations
  write(operations: SavedOperations): void
}

const isChoice = (value: unknown): value is string =>
  typeof value === 'string' && value.length >= 1 && value.length <= 200

const isItem = (value: unknown): value is JsonObject =>
  isObject(value) && typeof value.id === 'string' && isObject(value.values)

const answerMembers = ['confirmed', 'selected_skills', 'action', 'always_allow', 'choices', 'values', 'items']

function readAnswer(answer: unknown): InteractionAnswer | null {
  if (!isObject(answer) || !hasOnlyMembers(answer, answerMembers)) return null
  const { confirmed, selected_skills, action, always_allow, choices, values, items } = answer
  if (typeof confirmed !== 'boolean') return null
  const skills = selected_skills === undefined ? undefined : skillNameList(selected_skills)
  const isSound =
    skills !== null &&
    (skills === undefined || (skills.length > 0 === confirmed && choices === undefined)) &&
    (action === undefined || (isIdentifier(action) && confirmed && choices !== undefined)) &&
    (always_allow === undefined || (always_allow === true && action !== undefined && values === undefined)) &&
    (choices === undefined ||
      (isBoundedList(choices, 100, isChoice) &&
        (confirmed ? choices.length > 0 || action !== undefined : choices.length === 0))) &&
    (values === undefined || (isObject(values) && action !== undefined && items === undefined)) &&
    (items === undefined || (isBoundedList(items, 20, isItem) && action !== undefined))
  if (!isSound) return null
  // Its members stand in the order in which they were sent.
  return Object.fromEntries(
    answerMembers.filter((member) => answer[member] !== undefined).map((member) => [member, answer[member]]),
  ) as unknown as InteractionAnswer
}

function readOperation(value: unknown, conversationId: string): SavedInteractionOperation | null {
  if (!isObject(value) || typeof value.key !== 'string' || !/^[\x20-\x7e]{1,128}$/.test(value.key)) return null
  const { operation, key, body } = value
  if (!isObject(body)) return null
  const { conversation_id, expected_revision } = body
  if (conversation_id !== conversationId || !Number.isSafeInteger(expected_revision) || Number(expected_revision) < 1)
    return null
  const change = { conversation_id: conversationId, expected_revision: Number(expected_revision) }
  if (operation === 'cancel')
    return hasOnlyMembers(body, ['conversation_id', 'expected_revision']) ? { operation, key, body: change } : null
  if (operation !== 'respond' || !hasOnlyMembers(body, ['conversation_id', 'expected_revision', 'answer'])) return null
  const answer = readAnswer(body.answer)
  return answer && { operation, key, body: { ...change, answer } }
}

/** What of a stored document can be sent again. Anything else in it is left out. */
export function readSavedInteractionOperations(document: unknown, selection: InteractionSelection): SavedOperations {
  const { version, selection: owner, operations }: JsonObject = isObject(document) ? document : {}
  const isOwn =
    isObject(owner) &&
    owner.organizationId === selection.organizationId &&
    owner.agentId === selection.agentId &&
    owner.conversationId === selection.conversationId
  if (version !== 1 || !isOwn || !isObject(operations)) return new Map()
  return new Map(
    Object.entries(operations).flatMap(([requestId, value]) => {
      const operation = requestId !== '' && requestId.length <= 256 && readOperation(value, selection.conversationId)
      return operation ? [[requestId, operation] as const] : []
    }),
  )
}

/** Whose answers these are, down to the membership under which they were given. */
export function operationsKey(
  { organizationId, agentId, conversationId }: InteractionSelection,
  viewerId: string,
  membershipId: string | null,
): string {
  const selection = { organizationId, agentId, conversationId }
  return JSON.stringify(['agent-interaction-v1', selection, viewerId, membershipId])
}

export function interactionStorage(
  openStorage: () => Storage | undefined,
  key: string,
  selection: InteractionSelection,
): OperationsSlot {
  const storage = (): Storage => {
    const found = openStorage()
    if (!found) throw new Error('Browser storage is unavailable.')
    return found
  }
  return {
    read() {
      const text = storage().getItem(key)
      // Of a damaged text nothing is left. The service refuses a second answer to the same request by itself.
      return text === null ? new Map() : readSavedInteractionOperations(parseJson(text), selection)
    },
    write(operations) {
      if (operations.size === 0) return storage().removeItem(key)
      const { organizationId, agentId, conversationId } = selection
      const document = {
        version: 1,
        selection: { organizationId, agentId, conversationId },
        operations: Object.fromEntries(operations),
      }
      storage().setItem(key, JSON.stringify(document))
    },
  }
}
