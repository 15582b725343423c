import type { JsonObject } from '#shared/checks.ts'
import type { ThreadExecution } from '../../conversation/types.ts'
import { type ApiRequest, idempotent, ofAgent } from '../request.ts'

export interface AgentThread {
  readonly id: string
  readonly title?: string | null
  readonly parent_conversation_id?: string | null
  readonly execution?: ThreadExecution | null
  readonly [member: string]: unknown
}

export interface LocalThread {
  readonly id: string
  readonly title: string
  readonly full_title: string
  readonly status: string | null
  readonly last_activity_at: string | null
  readonly archived: boolean
  readonly can_archive: boolean
  readonly [member: string]: unknown
}

export interface AgentThreadsPage {
  readonly threads: readonly AgentThread[]
  readonly selected_thread?: AgentThread | null
  readonly main_thread_id?: string | null
  readonly next_cursor?: string | null
  readonly local_threads: readonly LocalThread[]
  readonly local_next_cursor: string | null
  readonly local_scope_key: string | null
  readonly local_status_pending: boolean
  readonly local_activities: JsonObject
  readonly local_archived_count: number
  readonly total_archived_count: number | null
}

type Optional<T, Names extends keyof T> = Omit<T, Names> & { readonly [Name in Names]?: T[Name] | null }
type ReceivedLocalThread = Optional<
  LocalThread,
  'full_title' | 'status' | 'last_activity_at' | 'archived' | 'can_archive'
>
type ReceivedThreadsPage = Omit<AgentThreadsPage, `local_${string}` | 'total_archived_count'> & {
  readonly [Name in Exclude<keyof AgentThreadsPage & `local_${string}`, 'local_threads'> | 'total_archived_count']?:
    | AgentThreadsPage[Name]
    | null
} & { readonly local_threads?: readonly ReceivedLocalThread[] | null }

/** Services without local agents leave all of their members out. */
function completeThreadsPage(page: ReceivedThreadsPage): AgentThreadsPage {
  return {
    ...page,
    local_threads: (page.local_threads ?? []).map((thread) => ({
      ...thread,
      full_title: thread.full_title ?? (thread.title as string),
      status: thread.status ?? null,
      last_activity_at: thread.last_activity_at ?? null,
      archived: thread.archived ?? false,
      can_archive: thread.can_archive ?? false,
    })) as LocalThread[],
    local_next_cursor: page.local_next_cursor ?? null,
    local_scope_key: page.local_scope_key ?? null,
    local_status_pending: page.local_status_pending ?? false,
    local_activities: page.local_activities ?? {},
    local_archived_count: page.local_archived_count ?? 0,
    total_archived_count: page.total_archived_count ?? null,
  }
}

export interface CreatedThread {
  readonly thread: AgentThread
  readonly first_input?: { readonly delivery_status?: string | null } | null
  readonly first_input_key?: string | null
  readonly first_input_requester_membership_id?: string | null
}

export interface FolderListing {
  readonly id: string
  readonly [member: string]: unknown
}

export function createThreadsApi(request: ApiRequest) {
  const ofThread = (organizationId: string, agentId: string, threadId: string) => ({
    ...ofAgent(organizationId, agentId),
    thread_id: threadId,
  })
  const ofDevice = (organizationId: string, deviceId: string, id = '') => ({
    organization_id: organizationId,
    device_registration_id: deviceId,
    id,
  })

  return {
    async threads(
      organizationId: string,
      agentId: string,
      conversationId: string,
      cursor?: string | null,
      signal?: AbortSignal,
      localCursor?: string | null,
      archived?: 'only',
    ): Promise<AgentThreadsPage> {
      return completeThreadsPage(
        await request<ReceivedThreadsPage>('GET /agents/{id}/orlet/threads', ofAgent(organizationId, agentId), {
          query: { conversation_id: conversationId, cursor, local_cursor: localCursor, archived },
          signal,
        }),
      )
    },

    createThread: (organizationId: string, agentId: string, key: string, signal?: AbortSignal, body: JsonObject = {}) =>
      request<CreatedThread>('POST /agents/{id}/orlet/threads', ofAgent(organizationId, agentId), {
        headers: idempotent(key),
        body,
        signal,
      }),

    archiveThread: (
      organizationId: string,
      agentId: string,
      threadId: string,
      archived: boolean,
      signal?: AbortSignal,
    ) =>
      request<unknown>(
        'POST /agents/{id}/orlet/threads/{thread_id}/archive',
        ofThread(organizationId, agentId, threadId),
        { body: { archived }, signal },
      ),

    snoozeThread: (
      organizationId: string,
      agentId: string,
      threadId: string,
      snoozedUntil: string | null,
      signal?: AbortSignal,
    ) =>
      request<unknown>(
        'POST /agents/{id}/orlet/threads/{thread_id}/snooze',
        ofThread(organizationId, agentId, threadId),
        { body: { snoozed_until: snoozedUntil }, signal },
      ),

    compactThread: (organizationId: string, agentId: string, threadId: string, signal?: AbortSignal) =>
      request<unknown>(
        'POST /agents/{id}/orlet/threads/{thread_id}/compact',
        ofThread(organizationId, agentId, threadId),
        { body: {}, signal },
      ),

    /** Where a new thread can run. */
    async compute(organizationId: string, agentId: string, signal?: AbortSignal, cursor?: string | null) {
      const answer = await request<{ choices: JsonObject }>(
        'GET /agents/{id}/orlet/compute',
        ofAgent(organizationId, agentId),
        { query: { cursor }, signal },
      )
      return answer.choices
    },

    async startFolderListing(
      organizationId: string,
      deviceId: string,
      body: { readonly key: string; readonly path?: string | null },
      signal?: AbortSignal,
    ) {
      const answer = await request<{ listing: FolderListing }>(
        'POST /devices/{device_registration_id}/folder_listings',
        ofDevice(organizationId, deviceId),
        { body, signal },
      )
      return answer.listing
    },

    async folderListing(organizationId: string, deviceId: string, listingId: string, signal?: AbortSignal) {
      const answer = await request<{ listing: FolderListing }>(
        'GET /devices/{device_registration_id}/folder_listings/{id}',
        ofDevice(organizationId, deviceId, listingId),
        { signal },
      )
      return answer.listing
    },

    forgetDeviceProject: (organizationId: string, deviceId: string, projectId: string, signal?: AbortSignal) =>
      request.done(
        'DELETE /devices/{device_registration_id}/projects/{id}',
        ofDevice(organizationId, deviceId, projectId),
        { signal },
      ),
  }
}
