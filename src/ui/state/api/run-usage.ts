import { isCalendarDate } from '#shared/checks.ts'
import { number, oneOf, or, orEmpty, readWhen, recordOf, text } from '#shared/readers.ts'

interface Runs {
  readonly runs: number
  readonly failed_runs: number
  readonly estimated_cost_usd: number
}

interface CompleteCost {
  /** False: some runs have no price yet. */
  readonly cost_complete: boolean
}

export type UsageWindow = '7d' | '30d'

/** How much an agent ran. */
export interface RunUsage {
  readonly window: UsageWindow
  readonly totals: Runs &
    CompleteCost & {
      readonly tool_calls: number
      readonly input_tokens: number
      readonly cache_read_input_tokens: number
      readonly cache_creation_input_tokens: number
      readonly output_tokens: number
    }
  readonly daily: readonly (Runs & { readonly date: string })[]
  readonly by_scope: readonly (Runs & CompleteCost & { readonly scope: string })[]
  readonly models: readonly (CompleteCost & {
    readonly model?: string
    readonly provider?: string
    readonly model_calls: number
    readonly estimated_cost_usd: number
  })[]
}

const count = or(number, 0)
const runs = { runs: count, failed_runs: count, estimated_cost_usd: count }
const cost_complete = or((value) => (typeof value === 'boolean' ? value : undefined), true)

export const runUsage = recordOf<RunUsage>(
  {
    window: oneOf('7d', '30d'),
    totals: recordOf<RunUsage['totals']>(
      {
        ...runs,
        cost_complete,
        tool_calls: count,
        input_tokens: count,
        cache_read_input_tokens: count,
        cache_creation_input_tokens: count,
        output_tokens: count,
      },
      {},
    ),
    daily: orEmpty(recordOf<RunUsage['daily'][number]>({ date: readWhen(isCalendarDate), ...runs }, {})),
    by_scope: orEmpty(recordOf<RunUsage['by_scope'][number]>({ scope: text, ...runs, cost_complete }, {})),
    models: orEmpty(
      recordOf<RunUsage['models'][number]>(
        { model_calls: count, estimated_cost_usd: count, cost_complete },
        { model: text, provider: text },
      ),
    ),
  },
  {},
)
