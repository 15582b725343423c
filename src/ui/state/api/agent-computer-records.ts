import {
  filledText,
  flag,
  listOf,
  nullOr,
  number,
  object,
  oneOf,
  or,
  orEmpty,
  orFalse,
  orNull,
  recordOf,
  text,
} from '#shared/readers.ts'
import type { JsonObject } from '#shared/checks.ts'

export type MachineState = 'running' | 'standby' | 'starting' | 'failed' | 'stopped' | 'not_started' | 'unknown'

export interface ComputerMachine {
  readonly id: string
  /** `agent` is the agent's own machine; the others belong to threads. */
  readonly kind: string
  readonly name: string
  readonly state: MachineState
  readonly memory_mb?: number
  readonly cpu_count?: number
  readonly disk_mb?: number
  readonly threads: readonly { readonly id: string; readonly title: string }[]
}

export interface ComputerFleet {
  readonly machines: readonly ComputerMachine[]
  readonly unchecked_count: number
  /** Null: the state of no machine is known. */
  readonly unknown_count: number | null
  readonly running_count: number
  readonly standby_count: number | null
  readonly workspace_count: number
  readonly minute_unit: string
  /** Null: no rate is known. True: it is a lower bound. */
  readonly rate_is_partial: boolean | null
  readonly agent_minutes_per_hour: number
  readonly agent_minutes_this_period: number
  readonly period_started_at: string
}

export interface UsageSample {
  /** Null while it is not measured yet. */
  readonly cpu_percent: number | null
  readonly memory_used_mb: number
}

export interface ComputerUsage {
  /** The oldest first. */
  readonly samples: readonly UsageSample[]
  readonly memory_total_mb: number
}

export interface ComputerProcess {
  readonly id: string
  readonly name: string
  readonly status: string
}

/** The one computer that all threads of an agent share. */
export interface AgentComputer {
  /** Only a `ready` one can be watched or controlled. */
  readonly state: string
  readonly can_start: boolean
  readonly can_control: boolean
  readonly processes: readonly ComputerProcess[]
  readonly fleet?: ComputerFleet
  readonly usage?: ComputerUsage
  /** Whether its browser should go through a computer of the agent's people, and whether one is there. */
  readonly browser_egress?: { readonly enabled: boolean; readonly connected: boolean }
}

/** Where to reach the computer, for a short while. */
export interface ComputerConnection {
  readonly state: 'ready' | 'starting'
  readonly url?: string
  readonly expires_at?: string
  /** Of a terminal: `desktop` when it has none of its own. */
  readonly kind?: string
  readonly platform?: string
  readonly credentials?: JsonObject
}

/** A workspace of a thread that takes up room after its work is done. */
export interface ThreadWorkspace {
  readonly id: string
  readonly name: string
  readonly state: string
  readonly reason: string
  readonly cleanup_after?: string
  readonly can_keep: boolean
  readonly can_delete: boolean
}

export interface ThreadWorkspacesPage {
  readonly occupied: number
  readonly limit: number
  readonly items: readonly ThreadWorkspace[]
  readonly next_cursor: string | null
}

const count = or(number, 0)
const label = or(text, '')

const machine = recordOf<ComputerMachine>(
  {
    id: filledText,
    kind: label,
    name: label,
    state: or(oneOf('running', 'standby', 'starting', 'failed', 'stopped', 'not_started'), 'unknown'),
    threads: orEmpty(recordOf<ComputerMachine['threads'][number]>({ id: filledText, title: label }, {})),
  },
  { memory_mb: number, cpu_count: number, disk_mb: number },
)

const fleet = recordOf<ComputerFleet>(
  {
    machines: orEmpty(machine),
    unchecked_count: count,
    unknown_count: orNull(number),
    running_count: count,
    standby_count: orNull(number),
    workspace_count: count,
    minute_unit: label,
    rate_is_partial: orNull(flag),
    agent_minutes_per_hour: count,
    agent_minutes_this_period: count,
    period_started_at: label,
  },
  {},
)

const usage = recordOf<ComputerUsage>(
  {
    samples: listOf(recordOf<UsageSample>({ cpu_percent: orNull(nullOr(number)), memory_used_mb: number }, {})),
    memory_total_mb: number,
  },
  {},
)

export const agentComputer = recordOf<AgentComputer>(
  {
    state: filledText,
    can_start: orFalse,
    can_control: orFalse,
    processes: orEmpty(recordOf<ComputerProcess>({ id: filledText, name: label, status: label }, {})),
  },
  {
    fleet,
    usage,
    browser_egress: recordOf<NonNullable<AgentComputer['browser_egress']>>({ enabled: flag, connected: orFalse }, {}),
  },
)

export const computerConnection = recordOf<ComputerConnection>(
  { state: oneOf('ready', 'starting') },
  { url: filledText, expires_at: text, kind: text, platform: text, credentials: object },
)

export const threadWorkspace = recordOf<ThreadWorkspace>(
  { id: filledText, name: label, state: label, reason: label, can_keep: orFalse, can_delete: orFalse },
  { cleanup_after: text },
)

export const threadWorkspacesPage = recordOf<ThreadWorkspacesPage>(
  { occupied: count, limit: count, items: orEmpty(threadWorkspace), next_cursor: orNull(filledText) },
  {},
)
