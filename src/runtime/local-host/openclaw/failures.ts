import type { InferenceConnection } from '#shared/local-agents/records.ts'
import { ModelRefusal } from './model-stream.ts'

type Mode = InferenceConnection['mode']
type Problem = 'locked' | 'access' | 'model' | 'credit' | 'rate-limit' | 'server' | 'unreachable'

/** The codes for which the page has a sentence. */
const codes: Readonly<Record<Mode, Partial<Record<Problem, string>>>> = {
  quillmar: {
    locked: 'quillmar-sign-in',
    access: 'quillmar-sign-in',
    model: 'quillmar-model',
    credit: 'quillmar-credit',
    'rate-limit': 'quillmar-rate-limit',
    server: 'quillmar-server',
    unreachable: 'quillmar-unreachable',
  },
  direct: {
    locked: 'direct-key-unavailable',
    access: 'direct-auth',
    model: 'direct-model',
    credit: 'direct-credit',
    'rate-limit': 'direct-rate-limit',
    server: 'direct-server',
    unreachable: 'direct-unreachable',
  },
  offline: {
    access: 'offline-auth',
    model: 'offline-model',
    'rate-limit': 'offline-rate-limit',
    server: 'offline-server',
    unreachable: 'offline-unreachable',
  },
  codex: {},
}

const noCredit = new Set(['insufficient_quota', 'billing_hard_limit_reached', 'billing_not_active'])

export function problemOf({ status, code = '' }: ModelRefusal): Problem | null {
  // Some providers say "too many requests" where the money is used up, and waiting helps nobody.
  if (status === 402 || noCredit.has(code)) return 'credit'
  if (status === 429 || code === 'rate_limit_exceeded') return 'rate-limit'
  if (status === 401 || status === 403 || code === 'invalid_api_key') return 'access'
  if (status === 404 || code === 'model_not_found') return 'model'
  return status >= 500 || code === 'server_error' ? 'server' : null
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
