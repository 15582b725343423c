import type { ConversationMessage } from '#shared/records/message.ts'
import type { MessagePart, ToolActivityPart, WebSourcePart, WorkflowRunPart } from '#shared/records/message-part.ts'
import type { ToolThread } from '#shared/records/thread-link.ts'
import type { PresentedMessage } from '#ui/state/conversation/types.ts'
import { messageTimes } from './time-labels.ts'

export interface MessageRow {
  readonly type: 'message'
  readonly id: string
  readonly message: PresentedMessage
  /** A run of parts that stand together. */
  readonly parts: readonly MessagePart[]
  /** The images and files of the message stand here. */
  readonly images: boolean
  readonly time: string | null
}

export interface ToolsRow {
  readonly type: 'tools'
  readonly id: string
  readonly tools: readonly ToolActivityPart[]
  readonly time: string | null
}

export type TranscriptRow =
  | MessageRow
  | ToolsRow
  /** Keeps the place of a message whose content joined an earlier row. */
  | { readonly type: 'continuation'; readonly id: string; readonly time: string | null }
  | { readonly type: 'sources'; readonly id: string; readonly sources: readonly WebSourcePart[]; readonly time: null }
  | { readonly type: 'thread'; readonly id: string; readonly thread: ToolThread; readonly time: null }

const wholeTexts = new WeakMap<ConversationMessage, readonly MessagePart[]>()

/** The parts of a message. One without parts has its text as the only one. */
export function partsOf(message: ConversationMessage): readonly MessagePart[] {
  if (message.parts) return message.parts
  let parts = wholeTexts.get(message)
  if (!parts) {
    parts = [{ id: 'legacy-text', type: 'text', text: message.text }]
    wholeTexts.set(message, parts)
  }
  return parts
}

export function hasAttachments({ images, localImages, files }: PresentedMessage): boolean {
  return Boolean(images?.length || localImages?.length || files?.length)
}

interface Tool {
  activity: ToolActivityPart
  hasThread: boolean
  hasChildren: boolean
  /** A child says the same, so only one of the two is shown while they run. */
  isRepeated: boolean
}

interface Sources {
  type: 'sources'
  id: string
  sources: WebSourcePart[]
  time: null
}

/** A row, or a tool that belongs to the `tools` row before it. */
interface Entry {
  readonly row: TranscriptRow | Sources | null
  readonly tool: Tool | null
  next: Entry | null
}

/** Turns messages into the rows of a transcript. */
export function groupTranscriptRows(
  messages: readonly PresentedMessage[],
  isWorking = false,
  times = messageTimes(messages),
): TranscriptRow[] {
  const start: Entry = { row: null, tool: null, next: null }
  let end = start
  /** The last tool of the group that takes the next one. */
  let openGroup: Entry | null = null
  const sources = new Map<string, Sources>()
  const workflowRuns = new Map<string, WorkflowRunPart>()
  /** By call id: the tools whose status is to come, and all that may become parents. */
  const waiting = new Map<string, { tool: Tool; entry: Entry }>()
  const tools = new Map<string, Tool>()

  const insertAfter = (place: Entry, content: { row: TranscriptRow | Sources } | { tool: Tool }): Entry => {
    const entry: Entry = { row: null, tool: null, ...content, next: place.next }
    place.next = entry
    if (place === end) end = entry
    return entry
  }

  const addThread = (entry: Entry, tool: Tool, thread: ToolThread, id: string): void => {
    tool.hasThread = true
    const follower = entry.next
    const row = insertAfter(entry, { row: { type: 'thread', id: `${id}:thread`, thread, time: null } })
    if (follower?.tool) insertAfter(row, { row: { type: 'tools', id: `${id}:after`, tools: [], time: null } })
    if (entry === openGroup) openGroup = null
  }

  const addMessage = (message: PresentedMessage, time: string | null): void => {
    const isUser = message.role === 'user'
    const endsGroups = isUser || message.interrupted
    if (endsGroups || time !== null) openGroup = null
    if (isUser) {
      waiting.clear()
      tools.clear()
    }
    const parts = partsOf(message)
    const lastText = parts.findLast(({ type }) => type === 'text')
    const hasImages = hasAttachments(message)
    let collected: MessagePart[] = []
    let hasRow = false

    /** The first row of a message carries its id and time. */
    const head = (suffix: string) => {
      const first = !hasRow
      hasRow = true
      return first ? { id: message.id, time } : { id: `${message.id}:${suffix}`, time: null }
    }
    const flush = (images = false): void => {
      if (collected.length === 0 && !images) return
      const row = { type: 'message', ...head(collected[0]?.id ?? 'images'), message, parts: collected, images } as const
      insertAfter(end, { row })
      collected = []
      openGroup = null
    }
    const keepPlace = (): void => {
      // Collected parts are about to become the first row.
      if (!hasRow && collected.length === 0) insertAfter(end, { row: { type: 'continuation', ...head('') } })
    }

    const addSource = (part: WebSourcePart): void => {
      flush()
      keepPlace()
      const id = `sources:${message.run_id ?? message.id}`
      let row = sources.get(id)
      if (!row) {
        row = { type: 'sources', id, sources: [], time: null }
        sources.set(id, row)
        insertAfter(end, { row })
      }
      const known = row.sources.findIndex(({ url }) => url === part.url)
      if (known < 0) row.sources.push(part)
      else row.sources[known] = { ...row.sources[known], ...part }
    }

    const addWorkflowRun = (part: WorkflowRunPart): void => {
      const first = workflowRuns.get(part.run_id)
      if (first) {
        Object.assign(first, { summary: part.summary, ...(part.run && { run: part.run }) })
        keepPlace()
        return
      }
      const copy = { ...part }
      workflowRuns.set(part.run_id, copy)
      collected.push(copy)
    }

    const addTool = (part: ToolActivityPart): void => {
      const parent = part.parent_tool_call_id === undefined ? undefined : tools.get(part.parent_tool_call_id)
      if (parent) {
        parent.hasChildren = true
        parent.isRepeated ||= parent.activity.label === part.label && parent.activity.detail === part.detail
      }
      const earlier = waiting.get(part.tool_call_id)
      if (earlier) {
        keepPlace()
        if (part.status === 'unknown') return
        const { tool, entry } = earlier
        const { error: _error, resource_warnings: _warnings, ...activity } = tool.activity
        const { status, error, resource_warnings } = part
        tool.activity = {
          ...activity,
          status,
          ...(error && { error }),
          ...(resource_warnings && { resource_warnings }),
        }
        waiting.delete(part.tool_call_id)
        if (part.thread && !tool.hasThread) addThread(entry, tool, part.thread, `${message.id}:${part.id}`)
        return
      }
      flush()
      if (openGroup) keepPlace()
      const group: Entry = openGroup ?? insertAfter(end, { row: { type: 'tools', ...head(part.id), tools: [] } })
      const tool: Tool = { activity: part, hasThread: false, hasChildren: false, isRepeated: false }
      const entry = insertAfter(group, { tool })
      openGroup = entry
      tools.set(part.tool_call_id, tool)
      if (part.status === 'unknown') waiting.set(part.tool_call_id, { tool, entry })
      if (part.thread) addThread(entry, tool, part.thread, `${message.id}:${part.id}`)
    }

    for (const part of parts) {
      if (part.type === 'tool_activity') addTool(part)
      else if (part.type === 'web_source') addSource(part)
      else if (part.type === 'workflow_run') addWorkflowRun(part)
      else {
        collected.push(part)
        if (part === lastText && hasImages) flush(true)
      }
    }
    flush(hasImages && !lastText)
    if (endsGroups) openGroup = null
  }

  for (const [index, message] of messages.entries()) addMessage(message, times[index] ?? null)
  return flatten(start.next, isWorking)
}

function isShown({ activity: { status }, hasThread, hasChildren, isRepeated }: Tool): boolean {
  if (hasThread || (hasChildren && status === 'completed')) return false
  return !(isRepeated && (status === 'unknown' || status === 'running'))
}

/** Gives each `tools` row its tools. */
function flatten(first: Entry | null, isWorking: boolean): TranscriptRow[] {
  const rows: TranscriptRow[] = []
  let group: { index: number; tools: ToolActivityPart[] } | null = null
  for (let entry = first; entry; entry = entry.next) {
    if (entry.tool) {
      if (group && isShown(entry.tool)) group.tools.push(entry.tool.activity)
      continue
    }
    const row = entry.row!
    if (row.type === 'tools') {
      const tools: ToolActivityPart[] = []
      group = { index: rows.length, tools }
      rows.push({ ...row, tools })
    } else rows.push(row)
  }
  const showsWork = (row: TranscriptRow) => row.type === 'message' || (row.type === 'tools' && row.tools.length > 0)
  const last = isWorking ? rows.findLastIndex(showsWork) : -1
  return rows.map((row, index) => {
    if (row.type !== 'tools') return row
    const { id, time, tools } = row
    if (tools.length === 0) return { type: 'continuation', id, time }
    if (index !== last) return row
    return { ...row, tools: tools.map((tool) => (tool.status === 'unknown' ? { ...tool, status: 'running' } : tool)) }
  })
}
