import { pause } from '#shared/clock.ts'
import type { DesktopBrowserEndpoint } from '#shared/local-agents/methods.ts'
import { object, parseJson, text } from '#shared/readers.ts'
import { postJson, readText } from '../post-json.ts'
import type { ToolCall } from './model-stream.ts'

/** As the person reads it, whichever of the tools it was. */
export const browserToolName = 'browser'

export const browserTools = [
  {
    type: 'function',
    name: 'read_page',
    description:
      'Reads the web page that the person has open beside this conversation: its address, its title and its text.',
    parameters: { type: 'object', properties: {}, additionalProperties: false },
  },
  {
    type: 'function',
    name: 'navigate',
    description: 'Opens another web address in that page. Read the page afterwards.',
    parameters: {
      type: 'object',
      properties: { url: { type: 'string', description: 'The whole http or https address' } },
      required: ['url'],
      additionalProperties: false,
    },
  },
]

export interface ToolAnswer {
  readonly isDone: boolean
  readonly output: string
  /** Their addresses, which hold the data. */
  readonly pictures?: readonly string[]
}

const largestAnswer = 200_000
const answerLimitMs = 60_000
/** Pages load, and nobody can read them meanwhile. */
const loadingMs = 800
const mostReads = 6

type Command = { readonly action: 'read' } | { readonly action: 'navigate'; readonly url: string }

function commandOf({ name, arguments: json }: ToolCall): Command | null {
  if (name === 'read_page') return { action: 'read' }
  const url = text(object(parseJson(json))?.url)
  return name === 'navigate' && url ? { action: 'navigate', url } : null
}

export async function useBrowser(
  call: ToolCall,
  browser: DesktopBrowserEndpoint | null,
  threadId: string,
  signal: AbortSignal,
): Promise<ToolAnswer> {
  const command = commandOf(call)
  if (!browser || !command) return { isDone: false, output: 'There is no such tool, or its arguments are wrong.' }
  const { port, token, opening } = browser

  async function send(): Promise<ToolAnswer> {
    const response = await postJson(
      `http://127.0.0.1:${port}/desktop-browser`,
      { threadId, opening, command },
      { key: token, signal: AbortSignal.any([signal, AbortSignal.timeout(answerLimitMs)]) },
    )
    const answer = object(parseJson(await readText(response, largestAnswer)))
    if (response.statusCode === 200) return { isDone: true, output: JSON.stringify(answer?.result ?? null) }
    return { isDone: false, output: text(answer?.error) ?? 'The page cannot be reached any more.' }
  }

  try {
    let answer = await send()
    for (let reads = 1; !answer.isDone && command.action === 'read' && reads < mostReads; reads++) {
      await pause(loadingMs, signal)
      answer = await send()
    }
    return answer
  } catch {
    signal.throwIfAborted()
    return { isDone: false, output: 'The page cannot be reached any more.' }
  }
}
