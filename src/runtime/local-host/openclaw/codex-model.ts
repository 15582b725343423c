import { tmpdir } from 'node:os'
import type { DesktopBrowserEndpoint } from '#shared/local-agents/methods.ts'
import { filledText, object } from '#shared/readers.ts'
import { runManaged } from '../codex/managed-turn.ts'
import type { CodexMessage } from '../codex/peer.ts'
import { runTurn } from '../codex/run-turn.ts'
import type { CodexServer } from '../codex/server.ts'
import type { TurnEnd, TurnReport } from '../turns/agent-runtime.ts'
import { browserToolName, browserTools, useBrowser } from './browser-tools.ts'
import type { InputMessage } from './model-input.ts'

export interface CodexQuestion {
  readonly model: string
  readonly instructions: string
  /** The last one is what Codex answers. */
  readonly input: readonly InputMessage[]
  readonly desktopBrowser: DesktopBrowserEndpoint | null
  /** Of our own conversation. */
  readonly threadId: string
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

const toolNames = new Set(browserTools.map(({ name }) => name))
const dynamicTools = browserTools.map(({ parameters, ...tool }) => ({ ...tool, inputSchema: parameters }))

/** Has the person's own Codex answer as a model does: it keeps nothing, and reaches neither files nor commands. */
export function askCodex(server: CodexServer, question: CodexQuestion): Promise<TurnEnd> {
  const { model, instructions, input, desktopBrowser, report, signal } = question

  async function callTool({ method, params }: CodexMessage) {
    if (method !== 'item/tool/call') throw new Error('Nobody is there to ask')
    const call = {
      ...{ kind: 'call', id: filledText(params.callId) ?? '', name: filledText(params.tool) ?? '' },
      arguments: JSON.stringify(params.arguments ?? {}),
    }
    const { isDone, output } = await useBrowser(call, desktopBrowser, question.threadId, signal)
    return { success: isDone, contentItems: [{ type: 'inputText', text: output }] }
  }

  return runManaged(server, signal, async (codex) => {
    const { thread } = await codex.call('thread/start', {
      ...{ ephemeral: true, environments: [], cwd: tmpdir(), sandbox: 'read-only', approvalPolicy: 'never' },
      ...{ model, baseInstructions: instructions, dynamicTools: desktopBrowser ? dynamicTools : [] },
    })
    const threadId = filledText(object(thread)?.id) ?? ''
    const earlier = input.slice(0, -1).map(toItem)
    if (earlier.length > 0) await codex.call('thread/inject_items', { threadId, items: earlier })
    const unfollow = codex.follow(threadId, { notice() {}, answer: callTool })
    try {
      return await runTurn(codex, {
        ...{ threadId, signal, params: { input: toInput(input.at(-1)!) } },
        report: {
          ...report,
          tool: (call) => report.tool(toolNames.has(call.name) ? { ...call, name: browserToolName } : call),
        },
      })
    } finally {
      unfollow()
    }
  })
}
