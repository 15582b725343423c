import { z } from 'zod'

const requestFault = z.strictObject({
  /** Method and a piece of the path, such as `POST /inputs`, or its end, such as `POST /agents$`. */
  on: z.string().regex(/^(?:GET|POST|PUT|PATCH|DELETE|\*) \S+$/),
  /** Only requests whose body asks for this action, such as `turns.start`. */
  action: z.string().optional(),
  /**
   * `cut-before`: the line is cut and nothing happens. `cut-after`: the request is carried out, its answer is lost.
   * `answer`: refused with `status`, `code` and `error`. `redirect`: sent to `location`. `slow`: carried out after `ms`.
   * `late`: carried out at once, and answered after `ms`. `hold`: carried out once the faults have changed.
   */
  do: z.enum(['cut-before', 'cut-after', 'answer', 'redirect', 'slow', 'late', 'hold']),
  /** How many requests it hits; absent for all. */
  times: z.number().int().positive().optional(),
  status: z.number().int().min(400).max(599).optional(),
  code: z.string().optional(),
  error: z.string().optional(),
  /** More members of the refusal, such as `field_errors`. */
  body: z.looseObject({}).optional(),
  location: z.string().optional(),
  ms: z.number().nonnegative().optional(),
})

const recordFault = z.strictObject({
  /**
   * Which good records change: an answer, by method and a piece of its path, such as `GET /agents/page/roster`, or an
   * event of the streams by its kind, such as `event snapshot`.
   */
  on: z.string().regex(/^(?:GET|POST|PUT|PATCH|DELETE|\*|event) \S+$/),
  /** The way to the member, such as `agents.0.name`. A `*` stands for every item of a list or member of a record. */
  member: z.string().min(1),
  /** What the member becomes; absent, it goes missing. */
  value: z.unknown().optional(),
})

const commandFault = z.strictObject({
  /** Such as `turns.start`. */
  action: z.string(),
  /** `ignore`: the computer never claims it. `refuse`: it answers with `code` and `error`. */
  do: z.enum(['ignore', 'expire', 'doubt', 'refuse', 'wait']),
  times: z.number().int().positive().optional(),
  code: z.string().optional(),
  error: z.string().optional(),
  /** How long it waits. */
  ms: z.number().nonnegative().optional(),
})

export const faultSettings = z.strictObject({
  /** Replaces the whole list. */
  requests: z.array(requestFault),
  /** Replaces the whole list. All that match apply, until they are taken away. */
  records: z.array(recordFault),
  /** Every connection is dropped, open streams too. */
  unreachable: z.boolean(),
  /** New inputs are held this long before the agent gets them. */
  holdInputsMs: z.number().nonnegative(),
  /** `silent`: open streams carry nothing. `split`: bytes arrive in small pieces that cut characters apart. */
  streams: z.enum(['live', 'silent', 'split']),
  /** Cuts every open stream once, after so many more pieces of a reply. */
  cutStreamsAfter: z.number().int().positive().nullable(),
  /** What comes of the commands to a person's computer; all others are carried out. Replaces the whole list. */
  commands: z.array(commandFault),
  /** What the next sign-ins meet, whatever the person chooses. */
  signIn: z.enum(['ask', 'approve', 'deny', 'expire']),
})

export type RequestFault = z.infer<typeof requestFault>
export type CommandFault = z.infer<typeof commandFault>
export type RecordFault = z.infer<typeof recordFault>
export type FaultSettings = z.infer<typeof faultSettings>

export interface Faults {
  readonly current: Readonly<FaultSettings>
  set(changes: Partial<FaultSettings>): void
  clear(): void
  /** The fault that this request meets, used up once. */
  take(method: string, path: string, body?: string): RequestFault | undefined
  /** What comes of this command, used up once. */
  takeCommand(action: string): CommandFault | undefined
  /** Whether records of this request, or events of this kind, change. */
  changes(method: string, path: string): boolean
  /** The record with the changes that apply to it. */
  change(method: string, path: string, record: unknown): unknown
  onChange(listener: () => void): void
  /** Settles with the next change. */
  changed(): Promise<void>
}

const none: FaultSettings = {
  requests: [],
  records: [],
  unreachable: false,
  holdInputsMs: 0,
  streams: 'live',
  cutStreamsAfter: null,
  commands: [],
  signIn: 'ask',
}

function hits({ on }: { readonly on: string }, method: string, path: string): boolean {
  const [onMethod, piece] = on.split(' ') as [string, string]
  const isThere = piece.endsWith('$') ? path.endsWith(piece.slice(0, -1)) : path.includes(piece)
  return (onMethod === '*' || onMethod === method) && isThere
}

/** Changes the member in place. A way that leads nowhere changes nothing. */
function changeMember(record: unknown, [name, ...rest]: readonly string[], fault: RecordFault): void {
  if (typeof record !== 'object' || record === null || name === undefined) return
  const members = record as Record<string, unknown>
  for (const key of name === '*' ? Object.keys(members) : [name]) {
    if (rest.length > 0) changeMember(members[key], rest, fault)
    else if (Object.hasOwn(fault, 'value')) members[key] = fault.value
    else delete members[key]
  }
}

export function createFaults(): Faults {
  let current: FaultSettings = structuredClone(none)
  const listeners: (() => void)[] = []
  let next = Promise.withResolvers<void>()
  const change = (settings: FaultSettings) => {
    current = settings
    next.resolve()
    next = Promise.withResolvers()
    for (const listener of listeners) listener()
  }
  return {
    get current() {
      return current
    },
    set: (changes) => change({ ...current, ...structuredClone(changes) }),
    clear: () => change(structuredClone(none)),
    take(method, path, body) {
      const asksFor = (action?: string) => action === undefined || body?.includes(`"action":"${action}"`)
      const fault = current.requests.find((one) => hits(one, method, path) && asksFor(one.action))
      if (fault?.times !== undefined && --fault.times === 0)
        current.requests = current.requests.filter((other) => other !== fault)
      return fault
    },
    takeCommand(action) {
      const fault = current.commands.find((one) => one.action === action)
      if (fault?.times !== undefined && --fault.times === 0)
        current.commands = current.commands.filter((other) => other !== fault)
      return fault
    },
    changes: (method, path) => current.records.some((fault) => hits(fault, method, path)),
    change(method, path, record) {
      const changed = structuredClone(record)
      for (const fault of current.records.filter((one) => hits(one, method, path)))
        changeMember(changed, fault.member.split('.'), fault)
      return changed
    },
    onChange: (listener) => void listeners.push(listener),
    changed: () => next.promise,
  }
}
