import type { DesktopBridge } from '#bridge/operations.ts'

export type StreamBridge = Partial<Pick<DesktopBridge, 'startStream' | 'stopStream' | 'onStream'>>

/** Without `data` the stream itself has failed. */
export interface SourceEvent {
  readonly data?: string
}

export type SourceState = 0 | 1 | 2

export interface AgentEventSource {
  /** 0: connecting, 1: open, 2: closed. */
  readonly readyState: SourceState
  addEventListener(type: string, listener: (event: SourceEvent) => void): void
  close(): void
}

export function canStream(bridge: StreamBridge): bridge is Required<StreamBridge> {
  return Boolean(bridge.startStream && bridge.stopStream && bridge.onStream)
}

/** The stream of one conversation, which the core reads and hands on. */
export function nativeEventSource(bridge: StreamBridge, agentId: string, conversationId: string): AgentEventSource {
  if (!canStream(bridge)) throw new Error('Native streaming unavailable')
  const id = crypto.randomUUID()
  const listeners = new Map<string, ((event: SourceEvent) => void)[]>()
  let readyState: SourceState = 0
  let isClosed = false

  const dispatch = (type: string, event: SourceEvent): void => {
    for (const listener of listeners.get(type) ?? []) listener(event)
  }
  const disconnect = (): void => {
    if (isClosed) return
    readyState = 2
    dispatch('error', {})
  }
  const unsubscribe = bridge.onStream((frame) => {
    if (frame.id !== id || isClosed) return
    if (frame.type === 'disconnected') return disconnect()
    readyState = 1
    dispatch(frame.type, frame.data === undefined ? {} : { data: frame.data })
  })
  bridge.startStream({ id, agentId, conversationId }).catch(disconnect)

  return {
    get readyState() {
      return readyState
    },
    addEventListener(type, listener) {
      listeners.set(type, [...(listeners.get(type) ?? []), listener])
    },
    close() {
      if (isClosed) return
      isClosed = true
      readyState = 2
      unsubscribe()
      // The core closes the stream with the session anyway.
      bridge.stopStream(id).catch(() => undefined)
    },
  }
}
