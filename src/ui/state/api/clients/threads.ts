import { isObject, type JsonObject } from '#shared/checks.ts'
import {
  anything,
  filledText,
  flag,
  listOf,
  nullOr,
  number,
  object,
  or,
  orEmpty,
  orFalse,
  orNull,
  type Reader,
  recordOf,
  text,
} from '#shared/readers.ts'
import { type ThreadExecution, threadExecution } from '../conversation-record.ts'
import { type ComputeChoices, computeChoices, type FolderListing, folderListing } from '../compute-records.ts'
import {
  type AgentCall,
  type ApiRequest,
  type ConversationCall,
  idempotent,
  type OrganizationCall,
  type PageCall,
} from '../request.ts'

export interface AgentThread {
  readonly id: string
  readonly title?: string | null
  /** `subagent`: a helper of the agent runs it. */
  readonly kind?: string
  /** Where it stands, such as `working`. */
  readonly group?: string
  readonly is_main?: boolean
  readonly older?: boolean
  readonly snoozed_until?: string | null
  readonly updated_at?: string | null
  readonly has_active_run?: boolean
  /** What it needs of the person. */
  readonly attention?: { readonly text: string } | null
  readonly parent_conversation_id?: string | null
  readonly parent_conversation_title?: string | null
  readonly execution?: ThreadExecution | null
  readonly archived?: boolean
}

export interface LocalThread {
  readonly id: string
  /** Its id in the coding agent. */
  readonly native_thread_id: string
  readonly device_id: string
  readonly device_name: string
  /** `codex` or `claude`. */
  readonly provider: string
  /** Where it is listed: `current`, `done` or `offline`. */
  readonly section: string
  readonly title: string
  readonly full_title: string
  readonly status: string | null
  readonly last_activity_at: string | null
  readonly archived: boolean
  readonly can_archive: boolean
}

export type LocalActivity = Partial<
  Pick<LocalThread, 'status' | 'title' | 'full_title' | 'section' | 'last_activity_at' | 'archived' | 'can_archive'>
>

export interface AgentThreadsPage {
  readonly threads: readonly AgentThread[]
  readonly selected_thread?: AgentThread | null
  readonly main_thread_id?: string | null
  readonly next_cursor?: string | null
  readonly local_threads: readonly LocalThread[]
  readonly local_next_cursor: string | null
  readonly local_scope_key: string | null
  readonly local_status_pending: boolean
  /** What is newer than the rows, by thread. */
  readonly local_activities: Readonly<Record<string, LocalActivity>>
  readonly local_archived_count: number
  readonly total_archived_count: number | null
}

export interface CreatedThread {
  readonly thread: AgentThread
  readonly first_input?: { readonly delivery_status?: string | null } | null
  readonly first_input_key?: string | null
  readonly first_input_requester_membership_id?: string | null
}

const agentThread = recordOf<AgentThread>(
  { id: filledText },
  {
    title: text,
    kind: text,
    group: text,
    is_main: flag,
    older: flag,
    snoozed_until: text,
    updated_at: text,
    has_active_run: flag,
    attention: recordOf<{ readonly text: string }>({ text: filledText }, {}),
    parent_conversation_id: text,
    parent_conversation_title: text,
    execution: threadExecution,
    archived: flag,
  },
)

const everyLocalThread = recordOf<LocalThread>(
  {
    id: filledText,
    native_thread_id: or(text, ''),
    device_id: or(text, ''),
    device_name: or(text, ''),
    provider: or(text, 'codex'),
    section: or(text, 'current'),
    title: text,
    full_title: or(text, ''),
    status: orNull(text),
    last_activity_at: orNull(text),
    archived: orFalse,
    can_archive: orFalse,
  },
  {},
)
const localThread: Reader<LocalThread> = (value) => {
  const thread = everyLocalThread(value)
  return thread && { ...thread, full_title: thread.full_title || thread.title }
}

const activityMembers: { readonly [Name in keyof LocalActivity]-?: Reader<LocalActivity[Name]> } = {
  // Null says that the state is not known any more.
  status: nullOr(text),
  title: text,
  full_title: text,
  section: text,
  last_activity_at: nullOr(text),
  archived: flag,
  can_archive: flag,
}

/** Only what can be read, so that nothing else takes the place of what a row says. */
const localActivity = (news: JsonObject): LocalActivity =>
  Object.fromEntries(
    Object.entries<Reader<unknown>>(activityMembers)
      .map(([name, read]) => [name, read(news[name])] as const)
      .filter(([, member]) => member !== undefined),
  )

const localActivities: Reader<AgentThreadsPage['local_activities']> = (value) =>
  Object.fromEntries(
    Object.entries(object(value) ?? {}).flatMap(([id, news]) => (isObject(news) ? [[id, localActivity(news)]] : [])),
  )

/** Services without local agents leave all of their members out. */
const threadsPage = recordOf<AgentThreadsPage>(
  {
    threads: listOf(agentThread),
    local_threads: orEmpty(localThread),
    local_next_cursor: orNull(text),
    local_scope_key: orNull(text),
    local_status_pending: orFalse,
    local_activities: localActivities,
    local_archived_count: or(number, 0),
    total_archived_count: orNull(number),
  },
  { selected_thread: agentThread, main_thread_id: text, next_cursor: text },
)

const createdThread = recordOf<CreatedThread>(
  { thread: agentThread },
  {
    first_input: recordOf<NonNullable<CreatedThread['first_input']>>({}, { delivery_status: text }),
    first_input_key: text,
    first_input_requester_membership_id: text,
  },
)

const computeAnswer = recordOf<{ readonly choices: ComputeChoices }>({ choices: computeChoices }, {})
const listingAnswer = recordOf<{ readonly listing: FolderListing }>({ listing: folderListing }, {})

type ThreadCall = AgentCall & { readonly threadId: string }
type DeviceCall = OrganizationCall & { readonly deviceId: string }

export function createThreadsApi(request: ApiRequest) {
  const base = '/agents/{agentId}/orlet/threads'

  return {
    threads: ({
      cursor,
      localCursor,
      archived,
      ...call
    }: ConversationCall & PageCall & { readonly localCursor?: string | null; readonly archived?: 'only' }) =>
      request(`GET ${base}`, call, threadsPage, {
        query: { conversation_id: call.conversationId, cursor, local_cursor: localCursor, archived },
      }),

    createThread: ({ key, body = {}, ...call }: AgentCall & { readonly key: string; readonly body?: JsonObject }) =>
      request(`POST ${base}`, call, createdThread, { headers: idempotent(key), body }),

    archiveThread: ({ archived, ...call }: ThreadCall & { readonly archived: boolean }) =>
      request(`POST ${base}/{threadId}/archive`, call, anything, { body: { archived } }),

    snoozeThread: ({ snoozedUntil, ...call }: ThreadCall & { readonly snoozedUntil: string | null }) =>
      request(`POST ${base}/{threadId}/snooze`, call, anything, { body: { snoozed_until: snoozedUntil } }),

    compactThread: (call: ThreadCall) => request(`POST ${base}/{threadId}/compact`, call, anything, { body: {} }),

    /** Where a new thread can run. */
    compute: async ({ cursor, ...call }: AgentCall & PageCall) =>
      (await request('GET /agents/{agentId}/orlet/compute', call, computeAnswer, { query: { cursor } })).choices,

    startFolderListing: async ({
      body,
      ...call
    }: DeviceCall & { readonly body: { readonly key: string; readonly path?: string | null } }) =>
      (await request('POST /devices/{deviceId}/folder_listings', call, listingAnswer, { body, canEnd: true })).listing,

    folderListing: async (call: DeviceCall & { readonly listingId: string }) =>
      (await request('GET /devices/{deviceId}/folder_listings/{listingId}', call, listingAnswer)).listing,

    forgetDeviceProject: (call: DeviceCall & { readonly projectId: string }) =>
      request.done('DELETE /devices/{deviceId}/projects/{projectId}', call),
  }
}
