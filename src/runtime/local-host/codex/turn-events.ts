import type { JsonObject } from '#shared/checks.ts'
import type { LocalToolStatus } from '#shared/local-agents/records.ts'
import { filledText, object, text } from '#shared/readers.ts'
import { createReplyText, type TurnEvent } from '../native/turn-events.ts'
import type { TurnEnd } from '../turns/agent-runtime.ts'
import type { CodexMessage } from './peer.ts'

const toolNames: Readonly<Record<string, string>> = {
  commandExecution: 'exec',
  fileChange: 'edit',
  webSearch: 'Search the web',
}

const toolStatuses: Readonly<Record<string, LocalToolStatus>> = {
  inProgress: 'running',
  completed: 'completed',
  failed: 'failed',
  declined: 'failed',
}

/** What the person reads of an item that is a tool call, or undefined for any other. */
export function toolNameOf(item: JsonObject): string | undefined {
  const type = text(item.type) ?? ''
  return type === 'mcpToolCall' || type === 'dynamicToolCall' ? filledText(item.tool) : toolNames[type]
}

/** Some items have no status: they last from their beginning to their end. */
export const toolStatusOf = (item: JsonObject, otherwise: LocalToolStatus): LocalToolStatus =>
  toolStatuses[text(item.status) ?? ''] ?? otherwise

/** Turns what Codex reports about one turn into pieces of a reply and tool calls. */
export function createTurnEvents(): (notice: CodexMessage) => TurnEvent | null {
  const reply = createReplyText()
  return ({ method, params }) => {
    if (method === 'item/agentMessage/delta') {
      return reply.takePiece(text(params.itemId) ?? '', text(params.delta) ?? '')
    }
    const item = object(params.item)
    if (!item || (method !== 'item/started' && method !== 'item/completed')) return null
    const hasEnded = method === 'item/completed'
    if (item.type === 'agentMessage') return hasEnded ? reply.endMessage(text(item.text) ?? '') : null
    const [id, name] = [filledText(item.id), toolNameOf(item)]
    if (!id || !name) return null
    const status = hasEnded ? toolStatusOf(item, 'completed') : 'running'
    return {
      kind: 'tool',
      tool: {
        id,
        name,
        status: hasEnded && status === 'running' ? 'unknown' : status,
        nativeTurnId: text(params.turnId),
      },
    }
  }
}

/** The status of the model's server, which stands inside whatever went wrong. */
function httpStatusOf(info: unknown): unknown {
  const [detail] = Object.values(object(info) ?? {})
  return object(detail)?.httpStatusCode
}

/** How a turn of Codex has ended; null while it runs. */
export function turnEndOf(turn: JsonObject): TurnEnd | null {
  if (turn.status === 'completed' || turn.status === 'interrupted') return { status: turn.status }
  if (turn.status !== 'failed') return null
  const info = object(turn.error)?.codexErrorInfo
  const http = httpStatusOf(info)
  if (info === 'unauthorized' || http === 401) return { status: 'failed', failure: 'codex-sign-in' }
  const isRefused = info === 'badRequest' || info === 'modelNotFound' || http === 400 || http === 404
  return { status: 'failed', ...(isRefused && { failure: 'codex-turn-refused' }) }
}
