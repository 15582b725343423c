import type { Subscribe } from '../contract.ts'
import { createEvent } from '../event.ts'

/**
 * Carries whole messages, in order; one that can wait may be overtaken by others. Bytes may be sent as they are and
 * arrive as base64.
 */
export interface MessageLink {
  send(message: object, canWait?: boolean): void
  close(): void
  readonly onMessage: Subscribe<unknown>
  readonly onClosed: Subscribe
}

/** Names the method, since the stack ends at the socket. */
export class DevToolsError extends Error {
  override readonly name = 'DevToolsError'
  readonly method: string

  constructor(method: string, reason: string) {
    super(`${method}: ${reason}`)
    this.method = method
  }
}

export interface DevToolsSession {
  /** `canWait`: large and not urgent, so whatever comes after it may go first. */
  send<Result = unknown>(method: string, params?: object, canWait?: boolean): Promise<Result>
  on<Params = unknown>(method: string, listener: (params: Params) => void): () => void
  /** Fails whatever still waits for an answer. */
  abandon(reason: string): void
}

export interface DevToolsConnection {
  readonly browser: DevToolsSession
  session(sessionId: string): DevToolsSession
  close(): void
  readonly onClosed: Subscribe
}

interface Message {
  readonly id?: number
  readonly method?: string
  readonly params?: unknown
  readonly result?: unknown
  readonly error?: { readonly message: string }
  readonly sessionId?: string
}

interface Waiting {
  readonly method: string
  readonly sessionId: string | undefined
  resolve(result: unknown): void
  reject(error: Error): void
}

export function connectDevTools(link: MessageLink): DevToolsConnection {
  const waiting = new Map<number, Waiting>()
  const listeners = new Map<string, Set<(params: unknown) => void>>()
  let lastId = 0
  let isClosed = false

  const eventKey = (sessionId: string | undefined, method: string) => `${sessionId ?? ''} ${method}`

  const abandon = (reason: string, isMeant: (call: Waiting) => boolean) => {
    for (const [id, call] of waiting) {
      if (!isMeant(call)) continue
      waiting.delete(id)
      call.reject(new DevToolsError(call.method, reason))
    }
  }

  const createSession = (sessionId: string | undefined): DevToolsSession => ({
    send<Result>(method: string, params: object = {}, canWait?: boolean) {
      return new Promise<Result>((resolve, reject) => {
        if (isClosed) return reject(new DevToolsError(method, 'the browser has ended'))
        const id = ++lastId
        waiting.set(id, { method, sessionId, resolve: (result) => resolve(result as Result), reject })
        link.send({ id, method, params, sessionId }, canWait)
      })
    },
    on<Params>(method: string, listener: (params: Params) => void) {
      const key = eventKey(sessionId, method)
      const entry = (params: unknown) => listener(params as Params)
      listeners.set(key, (listeners.get(key) ?? new Set()).add(entry))
      return () => void listeners.get(key)?.delete(entry)
    },
    abandon: (reason) => abandon(reason, (call) => call.sessionId === sessionId),
  })

  link.onMessage((received) => {
    const message = received as Message
    if (message.id !== undefined) {
      const call = waiting.get(message.id)
      waiting.delete(message.id)
      if (message.error) call?.reject(new DevToolsError(call.method, message.error.message))
      else call?.resolve(message.result)
      return
    }
    if (message.method === undefined) return
    for (const listener of [...(listeners.get(eventKey(message.sessionId, message.method)) ?? [])]) {
      listener(message.params)
    }
    if (message.method === 'Target.detachedFromTarget') {
      const ended = (message.params as { sessionId: string }).sessionId
      abandon('the page has ended', (call) => call.sessionId === ended)
      for (const key of listeners.keys()) if (key.startsWith(`${ended} `)) listeners.delete(key)
    }
  })

  const closed = createEvent()
  link.onClosed(() => {
    if (isClosed) return
    isClosed = true
    abandon('the browser has ended', () => true)
    closed.raise()
  })

  return {
    browser: createSession(undefined),
    session: createSession,
    close: () => link.close(),
    onClosed: closed.subscribe,
  }
}
