import type { Client } from '@modelcontextprotocol/sdk/client/index.js'
import type { CallToolRequest, CallToolResult } from '@modelcontextprotocol/sdk/types.js'
import { hasAtMostBytes, isObject, type JsonObject } from '#shared/checks.ts'
import { hasExactly } from './device/binding.ts'
import type { LocalComputerObservation } from './device/control-protocol.ts'

export type DriverEndpoint = NonNullable<LocalComputerObservation['endpoint']>
/** A tool of the driver, with its arguments. */
export type DriverCall = CallToolRequest['params']

const connectLimitMs = 10_000
/** The driver itself forgets after so much silence what was seen through a connection. */
const silenceLimitMs = 5 * 60_000

/** What an agent may ask of the driver. Throws the sentence that refuses anything else. */
export function readComputerRequest(text: string): JsonObject {
  const request: unknown = hasAtMostBytes(text, 32_768) ? JSON.parse(text) : null
  if (isObject(request) && request.operation === 'close' && hasExactly(request, ['operation'])) return request
  const isKnown =
    isObject(request) &&
    hasExactly(request, ['operation', 'input']) &&
    (request.operation === 'snapshot' || request.operation === 'act') &&
    isObject(request.input)
  if (!isKnown) throw new Error('Invalid local computer request')
  const input = request.input as JsonObject
  if (Object.hasOwn(input, 'executionId')) {
    throw new Error('Computer execution identity is selected by the admitted run')
  }
  if (request.operation === 'act' && input.action === 'start_recording') {
    throw new Error('Recording needs a managed recording lifetime')
  }
  return request
}

/** What the driver is to do for such a request. */
export function driverCallFor({ operation, input }: JsonObject): DriverCall {
  if (operation === 'close') return { name: 'end_session' }
  const { action, ...rest } = input as JsonObject
  if (operation === 'act') return { name: String(action), arguments: rest }
  const ofWindow = Object.hasOwn(rest, 'pid') || Object.hasOwn(rest, 'window_id')
  return { name: ofWindow ? 'get_window_state' : 'get_desktop_state', arguments: rest }
}

/** Starts the driver's program once more: this one only passes on what it is told. */
async function connect({ binaryPath, socketPath }: DriverEndpoint): Promise<Client> {
  const sdk = await import('@modelcontextprotocol/sdk/client/index.js')
  const { StdioClientTransport } = await import('@modelcontextprotocol/sdk/client/stdio.js')
  const client = new sdk.Client({ name: 'quillmar-desktop', version: '1.0.0' })
  const args = ['mcp', '--embedded', '--socket', socketPath]
  const quiet = { CUA_DRIVER_RS_TELEMETRY_ENABLED: 'false', CUA_DRIVER_RS_UPDATE_CHECK: 'false' }
  const env = { CUA_DRIVER_EMBEDDED: '1', ...quiet }
  const transport = new StdioClientTransport({ command: binaryPath, args, env, stderr: 'ignore' })
  await client.connect(transport, { timeout: connectLimitMs })
  return client
}

/**
 * Connections to the program that sees and operates the screen. An act refers to what was seen through the same one:
 * what belongs together has an `executionId`, and with it a connection of its own.
 */
export function createDriverSessions() {
  const sessions = new Map<string, { readonly client: Promise<Client>; readonly idle: NodeJS.Timeout }>()

  function start(id: string, endpoint: DriverEndpoint) {
    const client = connect(endpoint)
    const drop = () => void sessions.delete(id)
    client.then((open) => (open.onclose = drop), drop)
    const close = () => void client.then((open) => open.close()).catch(() => undefined)
    const session = { client, idle: setTimeout(close, silenceLimitMs).unref() }
    sessions.set(id, session)
    return session
  }

  function open(endpoint: DriverEndpoint, executionId: string): Promise<Client> {
    const id = `${endpoint.socketPath} ${executionId}`
    const { client, idle } = sessions.get(id) ?? start(id, endpoint)
    idle.refresh()
    return client
  }

  return {
    async tools(endpoint: DriverEndpoint, executionId: string) {
      const client = await open(endpoint, executionId)
      return (await client.listTools({}, { timeout: connectLimitMs })).tools
    },
    async call(endpoint: DriverEndpoint, executionId: string, call: DriverCall, signal: AbortSignal) {
      const client = await open(endpoint, executionId)
      const answer = await client.callTool(call, undefined, { signal, timeout: silenceLimitMs })
      // The driver would refuse whatever else came through this connection.
      if (call.name === 'end_session') await client.close()
      return answer as CallToolResult
    },
  }
}
