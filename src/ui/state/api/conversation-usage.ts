import { number, or, orEmpty, orFalse, orNull, recordOf, text } from '#shared/readers.ts'

export interface QuotaWindow {
  readonly label: string
  readonly group_label?: string
  readonly used_percent: number
  readonly resets_at?: string
}

interface Tokens {
  readonly input_tokens: number | null
  readonly output_tokens: number | null
  readonly cache_read_tokens: number | null
}

/** What one conversation used, and how much of the personal plan is left that pays for it. */
export interface ConversationUsage {
  readonly subscription: {
    /** `available`, `not_connected` or `unavailable`. */
    readonly status: string
    readonly windows: readonly QuotaWindow[]
    readonly provider_name?: string
    readonly plan?: string
    readonly updated_at?: string
  } | null
  readonly session:
    | (Tokens & {
        readonly status: string
        /** The report is being made anew. */
        readonly partial: boolean
        readonly cache_write_tokens: number | null
        readonly models: readonly (Tokens & { readonly model?: string })[]
      })
    | null
}

const tokens = { input_tokens: orNull(number), output_tokens: orNull(number), cache_read_tokens: orNull(number) }

export const conversationUsage = recordOf<ConversationUsage>(
  {
    subscription: orNull(
      recordOf<NonNullable<ConversationUsage['subscription']>>(
        {
          status: text,
          windows: orEmpty(
            recordOf<QuotaWindow>({ label: text, used_percent: or(number, 0) }, { group_label: text, resets_at: text }),
          ),
        },
        { provider_name: text, plan: text, updated_at: text },
      ),
    ),
    session: orNull(
      recordOf<NonNullable<ConversationUsage['session']>>(
        {
          status: text,
          partial: orFalse,
          ...tokens,
          cache_write_tokens: orNull(number),
          models: orEmpty(
            recordOf<NonNullable<ConversationUsage['session']>['models'][number]>({ ...tokens }, { model: text }),
          ),
        },
        {},
      ),
    ),
  },
  {},
)
