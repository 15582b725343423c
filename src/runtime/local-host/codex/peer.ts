import { isObject, type JsonObject } from '#shared/checks.ts'
import { object, parseJson, text } from '#shared/readers.ts'

export interface CodexMessage {
  readonly method: string
  readonly params: JsonObject
}

export interface ThreadListener {
  notice(notice: CodexMessage): void
  /** Answers a question about the thread. Without it every question is declined. */
  answer?(question: CodexMessage): Promise<JsonObject>
}

/** Codex declined a request. */
export class CodexRefusal extends Error {
  override readonly name = 'CodexRefusal'
}

const answerLimitMs = 30_000

interface Call {
  resolve(result: JsonObject): void
  reject(error: Error): void
}

export type CodexPeer = ReturnType<typeof createPeer>

/** Speaks with a Codex server: JSON objects, with requests in both directions. */
export function createPeer(send: (message: string) => void) {
  const calls = new Map<number, Call>()
  const listeners = new Map<string, Set<ThreadListener>>()
  let lastId = 0
  let hasEnded = false

  const listenersOf = ({ params }: CodexMessage) => [...(listeners.get(text(params.threadId) ?? '') ?? [])]

  async function answer(id: unknown, question: CodexMessage): Promise<void> {
    try {
      const answerer = listenersOf(question).find((listener) => listener.answer)
      // Codex waits without a limit. Declined, it looks for another way.
      if (!answerer?.answer) throw new Error('Nobody is there to ask')
      send(JSON.stringify({ id, result: await answerer.answer(question) }))
    } catch (error) {
      send(JSON.stringify({ id, error: { code: -32_000, message: (error as Error).message } }))
    }
  }

  return {
    receive(json: string): void {
      const message = parseJson(json)
      if (!isObject(message)) return
      const { id, method, result, error } = message
      if (typeof method === 'string') {
        const told = { method, params: object(message.params) ?? {} }
        if (id === undefined) for (const listener of listenersOf(told)) listener.notice(told)
        else void answer(id, told)
        return
      }
      const call = calls.get(id as number)
      if (error) call?.reject(new CodexRefusal(text(object(error)?.message) ?? 'Codex declined'))
      else call?.resolve(object(result) ?? {})
    },

    /** Nothing more will come. */
    end(): void {
      hasEnded = true
      for (const call of calls.values()) call.reject(new Error('Codex has ended'))
    },

    notify: (method: string) => send(JSON.stringify({ method })),

    async call(method: string, params: object = {}): Promise<JsonObject> {
      if (hasEnded) throw new Error('Codex has ended')
      const id = ++lastId
      const { promise, ...call } = Promise.withResolvers<JsonObject>()
      const timer = setTimeout(() => call.reject(new Error(`Codex does not answer ${method}`)), answerLimitMs)
      calls.set(id, call)
      try {
        send(JSON.stringify({ id, method, params }))
        return await promise
      } finally {
        clearTimeout(timer)
        calls.delete(id)
      }
    },

    /** Helpers that Codex starts by itself report under threads of their own, so everybody hears only theirs. */
    follow(threadId: string, listener: ThreadListener): () => void {
      const others = listeners.get(threadId) ?? new Set()
      listeners.set(threadId, others.add(listener))
      return () => {
        others.delete(listener)
        if (others.size === 0) listeners.delete(threadId)
      }
    },
  }
}
