import type { ToolActivityPart } from '#shared/records/message-part.ts'
import type { PresentedMessage } from '#ui/state/conversation/types.ts'
import { localToolLabel } from './texts.ts'
import { isActiveTurn, type LocalTurnRow, type ToolEvent } from './turn-rows.ts'

export function toolMessage(id: string, label: string, status: ToolActivityPart['status']): PresentedMessage {
  return {
    id,
    role: 'assistant',
    text: '',
    schema_version: 1,
    parts: [{ id, type: 'tool_activity', tool_call_id: id, label, status }],
  }
}

interface Call {
  readonly id: string
  readonly label: string
  status: ToolActivityPart['status']
}

/** The calls of one turn. Beginnings and ends come apart; without names of their own they are paired by their order. */
export function toolMessages(row: LocalTurnRow): readonly PresentedMessage[] {
  const calls = new Map<string, Call>()
  const unfinished = new Map<string, Call[]>()
  // A call without an end, in a turn that has ended, may have done anything.
  const begun = isActiveTurn(row) ? 'running' : 'unknown'

  function find({ nativeTool, name, phase }: ToolEvent): Call | undefined {
    if (nativeTool) return calls.get(`codex-tool:${nativeTool.turnId}:${nativeTool.itemId}`)
    return phase === 'completed' ? unfinished.get(name)?.shift() : undefined
  }

  for (const event of row.tools) {
    const { nativeTool, name, phase, cursor } = event
    const ended = phase === 'completed' ? (nativeTool?.status ?? 'completed') : undefined
    const known = find(event)
    if (known) {
      known.status = ended ?? known.status
      continue
    }
    const id = nativeTool ? `codex-tool:${nativeTool.turnId}:${nativeTool.itemId}` : `local-tool:${row.id}:${cursor}`
    const call: Call = { id, label: localToolLabel(name), status: ended ?? begun }
    calls.set(id, call)
    if (!nativeTool && phase === 'started') unfinished.set(name, [...(unfinished.get(name) ?? []), call])
  }
  return [...calls.values()].map(({ id, label, status }) => toolMessage(id, label, status))
}
