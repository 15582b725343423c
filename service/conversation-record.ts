import { pageOf } from './http.ts'
import { type Agent, type Conversation, isActive, type Organization, type User } from './workspace.ts'
import { membershipId, type Service } from './service.ts'
import { waitingOf } from './workflows/state.ts'

interface Reader {
  readonly user: User
  readonly organization: Organization
  readonly agent: Agent
  readonly pageSize: number
}

/** One conversation as its readers get it: the newest messages, or those before a cursor. */
export function conversationRecord(
  { user, organization, agent, pageSize }: Reader,
  conversation: Conversation,
  {
    cursor,
    runId,
    inputRunId,
  }: { cursor?: string | undefined; runId?: string | undefined; inputRunId?: string | null | undefined } = {},
): object {
  // A cursor counts from the start, so that it keeps its place while messages arrive.
  const end = cursor === undefined ? conversation.messages.length : Number(cursor)
  const { items: messages } = pageOf(conversation.messages.slice(0, end), String(Math.max(0, end - pageSize)), pageSize)
  const active = isActive(conversation.active) ? conversation.active : null
  const run = (runId ? conversation.runs.get(runId) : null) ?? active ?? [...conversation.runs.values()].at(-1) ?? null
  const isOpen = agent.status === 'active'
  return {
    conversation_id: conversation.id,
    messages,
    older_cursor: end > pageSize ? String(end - pageSize) : null,
    pending_inputs: conversation.held.map(({ message }) => message),
    can_send: isOpen,
    can_queue_input: isOpen,
    has_active_run: active !== null,
    run: run && { run_id: run.run_id, status: run.status, error: run.error ?? null },
    in_flight_run: active && { run_id: active.run_id, text: conversation.streamed },
    active_run_ids: active ? [active.run_id] : [],
    ...(inputRunId !== undefined && { input_run_id: inputRunId }),
    thread: conversation.parentId
      ? {
          id: conversation.id,
          title: conversation.title,
          parent_conversation_id: conversation.parentId,
          execution: conversation.details?.execution ?? null,
        }
      : null,
    device_activities: [],
    image_generations: [],
    ...waitingOf(conversation),
    requester_membership_id: membershipId(user, organization),
    model: agent.model,
    default_model: agent.model,
    supports_browser_context: true,
  }
}

/** For changes that travel with the whole conversation only. Everybody gets it as the first member does. */
export function publishSnapshot(
  { workspace, streams, historyPageSize: pageSize }: Pick<Service, 'workspace' | 'streams' | 'historyPageSize'>,
  agent: Agent,
  conversation: Conversation,
): void {
  const organization = workspace.organizations.find(({ agents }) => agents.includes(agent))
  const user = workspace.users.find(({ organizationIds }) => organizationIds.includes(organization?.id ?? ''))
  if (!organization || !user) return
  const reader = { user, organization, agent, pageSize }
  streams.publish(conversation, 'snapshot', conversationRecord(reader, conversation))
}
