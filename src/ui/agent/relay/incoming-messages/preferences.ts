import { dequal } from 'dequal/lite'
import type { JsonObject } from '#shared/checks.ts'
import { writtenLines } from '#ui/base/common/written-lines.ts'
import type { ThreadDeliveryPolicy } from '#ui/state/api/device-records.ts'

/** What the person has chosen and typed so far. */
export interface DeliveryPreferences {
  readonly restricted: boolean
  readonly askFirst: boolean
  /** Null: as the thread itself has it. */
  readonly repliesWithFinalAnswer: boolean | null
  readonly senders: string
}

export const preferencesOf = (policy: ThreadDeliveryPolicy): DeliveryPreferences => ({
  restricted: policy.restricted,
  askFirst: policy.ask_first,
  repliesWithFinalAnswer: policy.reply_with_final_answer ?? null,
  senders: policy.allowed_senders.join('\n'),
})

const hasReplySetting = ({ reply_with_final_answer: replies }: ThreadDeliveryPolicy) => replies !== undefined

/** The order of the senders does not count. */
export const isChanged = (policy: ThreadDeliveryPolicy, preferences: DeliveryPreferences): boolean =>
  policy.restricted !== preferences.restricted ||
  policy.ask_first !== preferences.askFirst ||
  (hasReplySetting(policy) && policy.reply_with_final_answer !== preferences.repliesWithFinalAnswer) ||
  !dequal(writtenLines(preferences.senders).toSorted(), policy.allowed_senders.toSorted())

export const changeBody = (policy: ThreadDeliveryPolicy, preferences: DeliveryPreferences): JsonObject => ({
  expected_version: policy.version,
  restricted: preferences.restricted,
  ask_first: preferences.askFirst,
  ...(hasReplySetting(policy) && { reply_with_final_answer: preferences.repliesWithFinalAnswer }),
  allowed_senders: writtenLines(preferences.senders),
})
