import { tmpdir } from 'node:os'
import { filledText, object } from '#shared/readers.ts'
import { runManaged } from '../codex/managed-turn.ts'
import type { CodexMessage } from '../codex/peer.ts'
import { runTurn } from '../codex/run-turn.ts'
import type { CodexServer } from '../codex/server.ts'
import type { TurnEnd, TurnReport } from '../turns/agent-runtime.ts'
import type { InputMessage } from './model-input.ts'
import type { AgentTools } from './tools.ts'

export interface CodexQuestion {
  readonly model: string
  readonly instructions: string
  /** The last one is what Codex answers. */
  readonly input: readonly InputMessage[]
  readonly tools: AgentTools
  readonly report: TurnReport
  readonly signal: AbortSignal
}

const partsOf = ({ content }: InputMessage) =>
  typeof content === 'string' ? [{ type: 'input_text', text: content } as const] : content

const toItem = (message: InputMessage) => ({
  type: 'message',
  role: message.role,
  content: partsOf(message).map((part) =>
    message.role === 'assistant' && part.type === 'input_text' ? { type: 'output_text', text: part.text } : part,
  ),
})

const toInput = (message: InputMessage) =>
  partsOf(message).map((part) =>
    part.type === 'input_text'
      ? { type: 'text', text: part.text, text_elements: [] }
      : { type: 'image', url: part.image_url },
  )

/** Has the person's own Codex answer as a model does: it keeps nothing, and reaches neither files nor commands. */
export function askCodex(server: CodexServer, question: CodexQuestion): Promise<TurnEnd> {
  const { model, instructions, input, tools, report, signal } = question

  async function callTool({ method, params }: CodexMessage) {
    if (method !== 'item/tool/call') throw new Error('Nobody is there to ask')
    const call = {
      ...{ kind: 'call', id: filledText(params.callId) ?? '', name: filledText(params.tool) ?? '' },
      arguments: JSON.stringify(params.arguments ?? {}),
    }
    const { isDone, output, pictures = [] } = await tools.use(call, signal)
    const shown = pictures.map((imageUrl) => ({ type: 'inputImage', imageUrl }))
    return { success: isDone, contentItems: [{ type: 'inputText', text: output }, ...shown] }
  }

  const dynamicTools = tools.definitions.map(({ type, name, description, parameters }) => ({
    ...{ type, name, description },
    inputSchema: parameters,
  }))
  return runManaged(server, signal, async (codex) => {
    const { thread } = await codex.call('thread/start', {
      ...{ ephemeral: true, environments: [], cwd: tmpdir(), sandbox: 'read-only', approvalPolicy: 'never' },
      ...{ model, baseInstructions: instructions, dynamicTools },
    })
    const threadId = filledText(object(thread)?.id) ?? ''
    const earlier = input.slice(0, -1).map(toItem)
    if (earlier.length > 0) await codex.call('thread/inject_items', { threadId, items: earlier })
    const unfollow = codex.follow(threadId, { notice() {}, answer: callTool })
    try {
      return await runTurn(codex, {
        ...{ threadId, signal, params: { input: toInput(input.at(-1)!) } },
        report: { ...report, tool: (call) => report.tool({ ...call, name: tools.nameOf(call.name) }) },
      })
    } finally {
      unfollow()
    }
  })
}
