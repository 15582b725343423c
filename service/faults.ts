import { z } from 'zod'

const requestFault = z.strictObject({
  /** Method and a piece of the path, such as `POST /inputs`. */
  on: z.string().regex(/^(?:GET|POST|PUT|PATCH|DELETE|\*) \S+$/),
  /**
   * `cut-before`: the line is cut and nothing happens. `cut-after`: the request is carried out, its answer is lost.
   * `answer`: refused with `status`, `code` and `error`. `redirect`: sent to `location`. `slow`: answered after `ms`.
   */
  do: z.enum(['cut-before', 'cut-after', 'answer', 'redirect', 'slow']),
  /** How many requests it hits; absent for all. */
  times: z.number().int().positive().optional(),
  status: z.number().int().min(400).max(599).optional(),
  code: z.string().optional(),
  error: z.string().optional(),
  location: z.string().optional(),
  ms: z.number().nonnegative().optional(),
})

export const faultSettings = z.strictObject({
  /** Replaces the whole list. */
  requests: z.array(requestFault),
  /** Every connection is dropped, open streams too. */
  unreachable: z.boolean(),
  /** New inputs are held this long before the agent gets them. */
  holdInputsMs: z.number().nonnegative(),
  /** `silent`: open streams carry nothing. `split`: bytes arrive in small pieces that cut characters apart. */
  streams: z.enum(['live', 'silent', 'split']),
  /** Cuts every open stream once, after so many more pieces of a reply. */
  cutStreamsAfter: z.number().int().positive().nullable(),
  /** What the next sign-ins meet, whatever the person chooses. */
  signIn: z.enum(['ask', 'approve', 'deny', 'expire']),
})

export type RequestFault = z.infer<typeof requestFault>
export type FaultSettings = z.infer<typeof faultSettings>

export interface Faults {
  readonly current: Readonly<FaultSettings>
  set(changes: Partial<FaultSettings>): void
  clear(): void
  /** The fault that this request meets, used up once. */
  take(method: string, path: string): RequestFault | undefined
  onChange(listener: () => void): void
}

const none: FaultSettings = {
  requests: [],
  unreachable: false,
  holdInputsMs: 0,
  streams: 'live',
  cutStreamsAfter: null,
  signIn: 'ask',
}

export function createFaults(): Faults {
  let current: FaultSettings = structuredClone(none)
  const listeners: (() => void)[] = []
  const change = (next: FaultSettings) => {
    current = next
    for (const listener of listeners) listener()
  }
  return {
    get current() {
      return current
    },
    set: (changes) => change({ ...current, ...structuredClone(changes) }),
    clear: () => change(structuredClone(none)),
    take(method, path) {
      const fault = current.requests.find(({ on }) => {
        const [onMethod, piece] = on.split(' ') as [string, string]
        return (onMethod === '*' || onMethod === method) && path.includes(piece)
      })
      if (fault?.times !== undefined && --fault.times === 0)
        current.requests = current.requests.filter((other) => other !== fault)
      return fault
    },
    onChange: (listener) => void listeners.push(listener),
  }
}
