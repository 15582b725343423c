import { isObject } from '#shared/checks.ts'
import type { ReadCardSpec } from '#shared/records/message-part.ts'

let validate: ReadCardSpec | null = null

/** The check of cards is large, and most conversations do without: it comes with the first card. */
export async function loadCardCheck(): Promise<void> {
  validate ??= (await import('#shared/records/cards/index.ts')).validateCardSpec
}

/** Whether the check has to be loaded before this JSON is read. It may say so once too often. */
export const lacksCardCheck = (json: string): boolean => validate === null && json.includes('"card"')

const isCard = (part: unknown): boolean => isObject(part) && part.type === 'card'

/** Loads the check if the conversation, as it was received, has a card. */
export async function loadCardCheckFor(conversation: unknown): Promise<void> {
  const { messages, pending_inputs: held } = isObject(conversation) ? conversation : {}
  const hasCard = [messages, held].flat().some((message) => isObject(message) && [message.parts].flat().some(isCard))
  if (!validate && hasCard) await loadCardCheck()
}

export const checkCard: ReadCardSpec = (kind, spec) => {
  if (!validate) throw new Error('A card came before its check')
  return validate(kind, spec)
}
