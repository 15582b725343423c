import { isWebUrl } from '#shared/checks.ts'
import { filledText, listOf, oneOf, or, orFalse, orNull, readWhen, recordOf, text } from '#shared/readers.ts'

/** One line of the activity: a thread of the agent. */
export interface ActivityThread {
  readonly id: string
  readonly title: string
  readonly active: boolean
  /** Of its last run, such as `completed`. */
  readonly status?: string
  readonly started_at?: string
  readonly updated_at?: string
}

export const activityThreads = listOf(
  recordOf<ActivityThread>(
    { id: filledText, title: or(filledText, 'Untitled thread'), active: orFalse },
    { status: text, started_at: text, updated_at: text },
  ),
)

const pullRequestStatuses = ['open', 'draft', 'merged', 'closed', 'unavailable'] as const
export type PullRequestStatus = (typeof pullRequestStatuses)[number]

export interface PullRequest {
  readonly id: string
  readonly title: string
  readonly url: string
  readonly status: PullRequestStatus
}

export interface PullRequestsPage {
  readonly items: readonly PullRequest[]
  readonly next_cursor: string | null
}

const pullRequest = recordOf<PullRequest>(
  {
    id: filledText,
    title: or(filledText, 'Untitled pull request'),
    url: readWhen((value) => isWebUrl(value)),
    status: or(oneOf(...pullRequestStatuses), 'unavailable'),
  },
  {},
)
export const pullRequestsPage = recordOf<PullRequestsPage>(
  { items: listOf(pullRequest), next_cursor: orNull(filledText) },
  {},
)

export interface AutomationRun {
  readonly id: string
  readonly workflow_path: string
  /** What is not known counts as a failure. */
  readonly status: string
  readonly needs_you: boolean
  readonly started_at?: string
}

export const automationRuns = listOf(
  recordOf<AutomationRun>(
    { id: filledText, workflow_path: or(text, ''), status: or(text, ''), needs_you: orFalse },
    { started_at: text },
  ),
)

export interface Workflow {
  readonly path: string
  readonly name: string
  readonly lastRunAt: string | null
}

export interface Integration {
  readonly toolkit: string
  readonly name: string
}

/** What an agent does and has at hand. Null: it could not be read. Absent: nobody has read it yet. */
export interface ActivitySnapshot {
  /** `stale`: the agent cannot be reached, and these are the threads it had last. */
  readonly subagents?: { readonly subagents: readonly ActivityThread[]; readonly stale: boolean } | null
  readonly pullRequests?: PullRequestsPage | null
  readonly workflows?: readonly Workflow[] | null
  readonly automations?: readonly AutomationRun[] | null
  readonly integrations?: readonly Integration[] | null
}
