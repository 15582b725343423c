import type { ProtocolMapping } from 'devtools-protocol/types/protocol-mapping.js'
import { isObject } from '../checks.ts'
import { type Clock, systemClock } from '../clock.ts'
import { parseJson, text } from '../readers.ts'

type Commands = ProtocolMapping.Commands
type Events = ProtocolMapping.Events

export type DevToolsMethod = keyof Commands
export type DevToolsParams<Method extends DevToolsMethod> = Commands[Method]['paramsType'][0]
export type DevToolsResult<Method extends DevToolsMethod> = Commands[Method]['returnType']

/** Events carry what the protocol says; a browser of another version may leave members out. */
export type DevToolsEvent = {
  [Method in keyof Events]: {
    readonly method: Method
    readonly params: Events[Method][0]
    readonly sessionId?: string
  }
}[keyof Events]

export type DevToolsCall = <Method extends DevToolsMethod>(
  method: Method,
  params?: DevToolsParams<Method>,
  sessionId?: string,
  /** For what takes longer than calls usually do. */
  timeoutMs?: number,
) => Promise<DevToolsResult<Method>>

export interface DevToolsCallsOptions {
  /** Hands one message to the channel, and throws while it cannot take any. */
  readonly send: (text: string) => void
  readonly onEvent: (event: DevToolsEvent) => void
  readonly timeout: { readonly ms: number; readonly message: string }
  /** Stands for a refusal that says nothing itself. */
  readonly refusal?: string
  readonly clock?: Clock
}

export interface DevToolsCalls {
  readonly call: DevToolsCall
  /** Takes one message of the browser. False when it is none. */
  receive(text: string): boolean
  /** Fails everything that waits for its answer. */
  failAll(message: string): void
}

/** The browser has not answered in time. It may still do what it was asked. */
export class DevToolsTimeout extends Error {}

interface Waiting {
  readonly resolve: (result: never) => void
  readonly reject: (error: Error) => void
  readonly stopTimer: () => void
}

/** Numbered requests to a browser and their answers, over any channel that carries text. */
export function createDevToolsCalls(options: DevToolsCallsOptions): DevToolsCalls {
  const { send, onEvent, timeout, refusal = 'The browser refused that.', clock = systemClock } = options
  const waiting = new Map<number, Waiting>()
  let lastId = 0

  function take(id: number): Waiting | undefined {
    const request = waiting.get(id)
    waiting.delete(id)
    request?.stopTimer()
    return request
  }

  return {
    call: (method, params, sessionId, timeoutMs = timeout.ms) =>
      new Promise((resolve, reject) => {
        const id = ++lastId
        send(JSON.stringify({ id, method, params: params ?? {}, ...(sessionId !== undefined && { sessionId }) }))
        const stopTimer = clock.after(timeoutMs, () => take(id)?.reject(new DevToolsTimeout(timeout.message)))
        waiting.set(id, { resolve, reject, stopTimer })
      }),

    receive(json) {
      const message = parseJson(json)
      if (!isObject(message)) return false
      if (typeof message.id === 'number') {
        // An answer that came after its time-out finds nobody.
        const request = take(message.id)
        if (isObject(message.error)) request?.reject(new Error(text(message.error.message) || refusal))
        else request?.resolve((message.result ?? {}) as never)
      } else if (typeof message.method === 'string') {
        onEvent({ ...message, params: isObject(message.params) ? message.params : {} } as unknown as DevToolsEvent)
      }
      return true
    },

    failAll(message) {
      for (const id of [...waiting.keys()]) take(id)?.reject(new Error(message))
    },
  }
}
