import { type Api, json, optionalText, orletPath, pageOf, readQuery, text } from './http.ts'
import { agentOf, conversationOf, type Service } from './service.ts'
import { type Agent, type Conversation, isActive, mainConversationId } from './workspace.ts'

const pageSize = 1000

const groups: readonly Conversation['group'][] = ['needs', 'failed', 'working', 'queued', 'waiting', 'done']
const groupOf = ({ active, group }: Conversation) => (isActive(active) ? 'working' : group)
const placeOf = (conversation: Conversation) => groups.indexOf(groupOf(conversation))

const subagentStates: { readonly [Group in NonNullable<Conversation['group']>]?: string } = {
  needs: 'needs_you',
  working: 'working',
  queued: 'ongoing',
  waiting: 'ongoing',
}
const attentionOf = ({ details }: Conversation) => (details?.attention ? { text: details.attention } : null)

/** Conversations that an agent holds beside its main one. */
export function addThreadRoutes(api: Api, service: Service): void {
  const threadRecord = (agent: Agent, conversation: Conversation) => ({
    id: conversation.id,
    title: conversation.title,
    is_main: conversation.id === mainConversationId,
    kind: conversation.details?.kind ?? 'subagent',
    group: groupOf(conversation),
    older: conversation.details?.older ?? false,
    snoozed_until: conversation.details?.snoozedUntil ?? null,
    updated_at: conversation.updatedAt,
    has_active_run: isActive(conversation.active),
    attention: attentionOf(conversation),
    execution: conversation.details?.execution ?? null,
    parent_conversation_id: conversation.parentId,
    parent_conversation_title: conversation.parentId && (agent.conversations.get(conversation.parentId)?.title ?? null),
  })

  const threadsOf = (agent: Agent, parentId?: string) =>
    [...agent.conversations.values()]
      .filter((one) => one.parentId !== null && (parentId === undefined || one.parentId === parentId))
      .toSorted((a, b) => placeOf(a) - placeOf(b) || b.updatedAt.localeCompare(a.updatedAt))

  api.get(`${orletPath}/threads`, (c) => {
    const query = readQuery(c, {
      conversation_id: text,
      cursor: optionalText,
      local_cursor: optionalText,
      archived: optionalText,
    })
    const agent = agentOf(service, c)
    const selected = conversationOf(agent, query.conversation_id)
    const { items, next } = pageOf(query.archived ? [] : threadsOf(agent), query.cursor, pageSize)
    return json({
      ...service.computer.page(agent.id, { cursor: query.local_cursor, isArchived: query.archived === 'only' }),
      threads: items.map((one) => threadRecord(agent, one)),
      selected_thread: threadRecord(agent, selected),
      main_thread_id: mainConversationId,
      next_cursor: next,
    })
  })

  api.get(`${orletPath}/subagents`, (c) => {
    const query = readQuery(c, { conversation_id: text, cursor: optionalText })
    const agent = agentOf(service, c)
    const parent = conversationOf(agent, query.conversation_id)
    const { items, next } = pageOf(
      threadsOf(agent, parent.id).filter(({ details }) => details?.kind !== 'thread'),
      query.cursor,
      pageSize,
    )
    return json({
      judging: false,
      next_cursor: next,
      subagents: items.map((conversation) => {
        const run = conversation.active ?? [...conversation.runs.values()].at(-1)
        return {
          id: conversation.id,
          title: conversation.title,
          state: subagentStates[groupOf(conversation) ?? 'done'] ?? 'done',
          active: isActive(run),
          status: run?.status ?? 'completed',
          started_at: conversation.messages[0]?.created_at ?? null,
          ended_at: isActive(run) ? null : conversation.updatedAt,
          updated_at: conversation.updatedAt,
          attention: attentionOf(conversation),
          preview: conversation.messages.findLast((message) => message.text)?.text.slice(0, 200) ?? '',
          model: agent.model.label,
        }
      }),
    })
  })
}
