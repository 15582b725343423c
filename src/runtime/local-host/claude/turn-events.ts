import type { JsonObject } from '#shared/checks.ts'
import { filledText, object, text } from '#shared/readers.ts'
import { createReplyText, type TurnEvent } from '../native/turn-events.ts'

export const blocksOf = (line: JsonObject): readonly JsonObject[] => {
  const content = object(line.message)?.content
  if (typeof content === 'string') return [{ type: 'text', text: content }]
  return Array.isArray(content) ? content.map((block) => object(block)).filter((block) => block !== undefined) : []
}

/** Turns the lines that Claude Code prints in one turn into pieces of a reply and tool calls. */
export function createTurnEvents(): (line: JsonObject) => readonly TurnEvent[] {
  const reply = createReplyText()
  const toolNames = new Map<string, string>()
  let messageId = ''

  function takeStreamed(event: JsonObject): TurnEvent | null {
    if (event.type === 'message_start') messageId = text(object(event.message)?.id) ?? ''
    const delta = event.type === 'content_block_delta' ? object(event.delta) : undefined
    return delta?.type === 'text_delta'
      ? reply.takePiece(`${messageId}.${String(event.index)}`, text(delta.text) ?? '')
      : null
  }

  function takeBlock(block: JsonObject): TurnEvent | null {
    if (block.type === 'text') return reply.endMessage(text(block.text) ?? '')
    if (block.type === 'tool_use') {
      const [id, name] = [filledText(block.id), filledText(block.name)]
      if (!id || !name) return null
      toolNames.set(id, name)
      return { kind: 'tool', tool: { id, name, status: 'running' } }
    }
    const id = block.type === 'tool_result' ? text(block.tool_use_id) : undefined
    const name = id && toolNames.get(id)
    return name ? { kind: 'tool', tool: { id, name, status: block.is_error === true ? 'failed' : 'completed' } } : null
  }

  return (line) => {
    // Of a helper that Claude Code has started by itself.
    if (filledText(line.parent_tool_use_id)) return []
    if (line.type === 'stream_event') {
      const event = takeStreamed(object(line.event) ?? {})
      return event ? [event] : []
    }
    // What comes from the person's side here are the results of tools.
    const blocks = line.type === 'assistant' || line.type === 'user' ? blocksOf(line) : []
    const told = line.type === 'user' ? blocks.filter(({ type }) => type === 'tool_result') : blocks
    return told.map(takeBlock).filter((event) => event !== null)
  }
}
