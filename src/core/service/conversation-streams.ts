import { createParser } from 'eventsource-parser'
import type { ConversationSubscription, StreamFrame } from '#bridge/records.ts'
import { isObject } from '#shared/checks.ts'
import { bearer, type ReadCredentials, type SignIn } from './credentials.ts'
import { organizationPath, resolveAllowedApiUrl } from './allowed-paths.ts'
import type { Fetch } from './platform-fetch.ts'

interface StreamCollaborators {
  readonly origin: string
  readonly credentials: ReadCredentials
  readonly fetch: Fetch
  emit(frame: StreamFrame): void
  unauthorized(): Promise<void>
}

export interface ConversationStreams {
  /** Settles when the stream has ended; rejects only when it was never asked for. */
  open(subscription: unknown): Promise<void>
  /** Without an id stops every stream. The page hears nothing of a stream stopped this way. */
  close(id?: string): void
  /** Stops every stream and lets the page open them anew. */
  reconnect(): void
}

const maxStreams = 4
const maxBufferedCharacters = 8 * 1024 * 1024

const isIdText = (value: unknown, limit: number): boolean =>
  typeof value === 'string' && value.length >= 1 && value.length <= limit

function isSubscription(value: unknown): value is ConversationSubscription {
  return (
    isObject(value) && isIdText(value.id, 512) && isIdText(value.agentId, 512) && isIdText(value.conversationId, 519)
  )
}

function streamAddress(origin: string, organizationId: string, subscription: ConversationSubscription): URL {
  const path = `${organizationPath(organizationId)}/agents/${encodeURIComponent(subscription.agentId)}/orlet/events`
  const url = resolveAllowedApiUrl(origin, path, organizationId, 'GET')
  url.searchParams.set('conversation_id', subscription.conversationId)
  url.searchParams.set('device_activity_providers', 'codex,mivet,claude')
  return url
}

async function readEvents(
  body: ReadableStream<Uint8Array>,
  signal: AbortSignal,
  onEvent: (type: string, data: string) => void,
): Promise<void> {
  const parser = createParser({
    maxBufferSize: maxBufferedCharacters,
    onEvent: ({ event, data }) => onEvent(event ?? 'message', data),
    onError(error) {
      if (error.type === 'max-buffer-size-exceeded') throw error
    },
  })
  const decoder = new TextDecoder()
  const reader = body.getReader()
  try {
    while (!signal.aborted) {
      const { done, value } = await reader.read()
      if (done) return
      if (!signal.aborted) parser.feed(decoder.decode(value, { stream: true }))
    }
  } finally {
    await reader.cancel().catch(() => undefined)
    reader.releaseLock()
  }
}

export function createConversationStreams(collaborators: StreamCollaborators): ConversationStreams {
  const { origin, credentials, fetch, emit, unauthorized } = collaborators
  /** In the order of opening. */
  const streams = new Map<string, AbortController>()

  function stop(id: string): void {
    const stream = streams.get(id)
    streams.delete(id)
    stream?.abort()
  }

  async function follow(id: string, url: URL, session: SignIn, signal: AbortSignal): Promise<void> {
    const headers = { ...bearer(session), Accept: 'text/event-stream' }
    const answer = await fetch(url, { headers, redirect: 'error', signal })
    if (signal.aborted) return
    if (answer.status === 401) {
      await unauthorized()
      return
    }
    const isEventStream = answer.headers.get('content-type')?.startsWith('text/event-stream')
    if (!answer.ok || !answer.body || !isEventStream) throw new Error('Conversation stream unavailable')
    await readEvents(answer.body, signal, (type, data) => {
      if (!signal.aborted) emit({ id, type, data })
    })
  }

  return {
    async open(subscription) {
      if (!isSubscription(subscription)) throw new Error('Invalid conversation subscription')
      const { id } = subscription
      stop(id)
      while (streams.size >= maxStreams) stop(streams.keys().next().value!)
      const session = credentials()
      if (!session?.organizationId) throw new Error('Sign in to subscribe')
      const url = streamAddress(origin, session.organizationId, subscription)

      const stream = new AbortController()
      streams.set(id, stream)
      const signal = AbortSignal.any([stream.signal, session.signal])
      try {
        await follow(id, url, session, signal)
      } catch {
        // However a stream ends, the page learns of it below.
      }
      if (!signal.aborted) emit({ id, type: 'disconnected' })
      if (streams.get(id) === stream) streams.delete(id)
      stream.abort()
    },
    close(id) {
      for (const each of id === undefined ? [...streams.keys()] : [id]) stop(each)
    },
    reconnect() {
      const ids = [...streams.keys()]
      ids.forEach(stop)
      for (const id of ids) emit({ id, type: 'disconnected' })
    },
  }
}
