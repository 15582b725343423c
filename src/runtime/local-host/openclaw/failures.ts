import type { InferenceConnection } from '#shared/local-agents/records.ts'
import { ModelRefusal } from './model-stream.ts'

type Mode = InferenceConnection['mode']
type Problem = 'locked' | 'access' | 'credit' | 'rate-limit'

/** The codes for which the page has a sentence. */
const codes: Readonly<Record<Mode, Partial<Record<Problem, string>>>> = {
  quillmar: {
    locked: 'quillmar-sign-in',
    access: 'quillmar-sign-in',
    credit: 'quillmar-credit',
    'rate-limit': 'quillmar-rate-limit',
  },
  direct: {
    locked: 'direct-key-unavailable',
    access: 'direct-auth',
    credit: 'direct-credit',
    'rate-limit': 'direct-rate-limit',
  },
  offline: {},
  codex: {},
}

const noCredit = new Set(['insufficient_quota', 'billing_hard_limit_reached', 'billing_not_active'])
const noAccess = new Set(['invalid_api_key', 'model_not_found'])

export function problemOf({ status, code = '' }: ModelRefusal): Problem | null {
  // Some providers say "too many requests" where the money is used up, and waiting helps nobody.
  if (status === 402 || noCredit.has(code)) return 'credit'
  if (status === 429 || code === 'rate_limit_exceeded') return 'rate-limit'
  return status === 401 || status === 403 || noAccess.has(code) ? 'access' : null
}

export const failureCode = (mode: Mode, problem: Problem | null): string | undefined =>
  problem === null ? undefined : codes[mode][problem]

const patienceMs = [2_000, 4_000, 8_000, 16_000, 30_000]
const longestWaitMs = 60_000

/** How long to wait before the next try, or null when it is time to give up. */
export function rateLimitPause(refusal: ModelRefusal, tries: number, now = Date.now()): number | null {
  const usual = patienceMs[tries]
  if (usual === undefined) return null
  const { retryAfter = '' } = refusal
  const asked = /^\d+$/.test(retryAfter) ? Number(retryAfter) * 1000 : Date.parse(retryAfter) - now
  if (asked > longestWaitMs) return null
  return asked > usual ? asked : usual
}
