import type { CallToolResult } from '@modelcontextprotocol/sdk/types.js'
import { abortable } from '#shared/abortable.ts'
import type { JsonObject } from '#shared/checks.ts'
import type { DesktopBrowserEndpoint } from '#shared/local-agents/methods.ts'
import { object, parseJson } from '#shared/readers.ts'
import type { UsableServer } from '../mcp/servers.ts'
import { browserToolName, browserTools, type ToolAnswer, useBrowser } from './browser-tools.ts'
import { fileTools, useFiles } from './file-tools.ts'
import type { ToolCall } from './model-stream.ts'
import type { ProjectFolder } from './project-files.ts'

/** In letters: what a model is given to read of one answer. */
const longestOutput = 100_000
/** Models refuse a question with more of them. */
const mostTools = 100
const longestName = 64
/** What stays in the conversation. With endless names it could not be read again. */
const longestShownName = 200

export interface ToolDefinition {
  readonly type: string
  readonly name: string
  readonly description: string
  readonly parameters: JsonObject
  readonly strict?: boolean
}

export interface AgentTools {
  readonly definitions: readonly ToolDefinition[]
  /** As the person reads it. */
  nameOf(tool: string): string
  use(call: ToolCall, signal: AbortSignal): Promise<ToolAnswer>
}

function answerOf({ content, structuredContent, isError }: CallToolResult, room: number): ToolAnswer {
  const pictures: string[] = []
  let left = room
  const texts = content.map((part) => {
    if (part.type === 'text') return part.text
    if (part.type === 'image' && room > 0) {
      if (part.data.length > left) return '(image, too large to be shown to you)'
      left -= part.data.length
      pictures.push(`data:${part.mimeType};base64,${part.data}`)
      return '(image, shown to you)'
    }
    if (part.type === 'resource' && 'text' in part.resource) return part.resource.text
    return part.type === 'resource_link' ? part.uri : `(${part.type}, not shown to you)`
  })
  const output = texts.join('\n') || JSON.stringify(structuredContent ?? null)
  const isTooLong = output.length > longestOutput
  return {
    isDone: isError !== true,
    output: isTooLong ? `${output.slice(0, longestOutput).toWellFormed()}\n(The rest is left out.)` : output,
    pictures,
  }
}

const isBrowserTool = (name: string) => browserTools.some((tool) => tool.name === name)
const isFileTool = (name: string) => fileTools.some((tool) => tool.name === name)

/** Models know few letters in names, and servers may name their tools alike. */
function uniqueName(server: string, tool: string, taken: ReadonlyMap<string, unknown>): string {
  const plain = `${server}_${tool}`.replaceAll(/[^\w-]/g, '_')
  for (let count = 1; ; count++) {
    const ending = count === 1 ? '' : `_${count}`
    const name = plain.slice(0, longestName - ending.length) + ending
    if (!taken.has(name)) return name
  }
}

/** What a model may use in a conversation: the project's files, the page beside it, and the tools of the MCP servers. */
export function offerTools(
  threadId: string,
  project: ProjectFolder,
  browser: DesktopBrowserEndpoint | null,
  servers: readonly UsableServer[],
  /** In letters, for the pictures of one answer. */
  pictureRoom: number,
): AgentTools {
  const all = servers.flatMap((server) => server.tools.map((tool) => ({ server, tool })))
  const offered = new Map<string, (typeof all)[number]>()
  for (const one of all.slice(0, mostTools)) offered.set(uniqueName(one.server.name, one.tool.name, offered), one)
  return {
    definitions: [
      ...fileTools,
      ...(browser ? browserTools : []),
      ...[...offered].map(([name, { tool }]) => ({
        type: 'function',
        name,
        description: tool.description ?? '',
        parameters: tool.inputSchema,
        // Their schemas may hold what strict models refuse.
        strict: false,
      })),
    ],
    nameOf: (name) =>
      isBrowserTool(name) ? browserToolName : (offered.get(name)?.tool.name ?? name).slice(0, longestShownName),
    async use(call, signal) {
      const found = offered.get(call.name)
      if (!found && isFileTool(call.name)) return abortable(signal, () => useFiles(call, project))
      if (!found) return useBrowser(call, browser, threadId, signal)
      const { server, tool } = found
      const input = object(parseJson(call.arguments || '{}'))
      if (!input) return { isDone: false, output: 'The arguments are no JSON object.' }
      try {
        return answerOf(await server.call(tool.name, input, signal), pictureRoom)
      } catch (error) {
        signal.throwIfAborted()
        const isRefusal = error instanceof Error && error.name === 'McpError'
        return { isDone: false, output: isRefusal ? error.message : 'The server cannot be reached any more.' }
      }
    },
  }
}
