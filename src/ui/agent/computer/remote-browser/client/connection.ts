import { createDevToolsCalls, type DevToolsCall, type DevToolsEvent } from '#shared/devtools/calls.ts'

export type SocketFactory = (address: string) => WebSocket

/** The computer's connection address as the one of its browser. */
export function remoteBrowserAddress(address: string): string {
  const url = URL.parse(address)
  const isManaged = url && (url.protocol === 'ws:' || url.protocol === 'wss:') && url.pathname === '/vnc'
  if (!isManaged || url.username || url.password) {
    throw new Error('Browser view requires a managed Linux computer connection')
  }
  url.searchParams.set('view', 'browser')
  return url.href
}

export interface BrowserConnectionOptions {
  readonly address: string
  readonly openSocket: SocketFactory
  readonly onOpen: () => void
  readonly onEvent: (event: DevToolsEvent) => void
  readonly onError: (message: string) => void
  readonly onClosed: () => void
  /** The address leads to a screen instead of a browser. */
  readonly onLegacyRelay?: (() => void) | undefined
}

export interface BrowserConnection {
  readonly call: DevToolsCall
  close(): void
}

const screenGreeting = /^RFB \d{3}\.\d{3}\n$/
const greetingLength = 12

export function openBrowserConnection(options: BrowserConnectionOptions): BrowserConnection {
  const { onEvent, onError } = options
  const socket = options.openSocket(remoteBrowserAddress(options.address))
  socket.binaryType = 'arraybuffer'
  const listening = new AbortController()
  const { signal } = listening
  let greeting: string | null = options.onLegacyRelay ? '' : null

  const { call, receive, failAll } = createDevToolsCalls({
    send(text) {
      if (signal.aborted || socket.readyState !== WebSocket.OPEN) {
        throw new Error('Browser disconnected. Reconnect to continue.')
      }
      socket.send(text)
    },
    onEvent,
    timeout: { ms: 10_000, message: 'Browser response timed out. Check the page before trying the action again.' },
  })

  function end(): void {
    listening.abort()
    socket.close()
    failAll('Browser disconnected. Check the page before repeating an action.')
  }

  /** Whether the bytes belong to the greeting of a screen, or may still turn out to. */
  function isGreeting(bytes: ArrayBuffer): boolean {
    if (greeting === null) return false
    greeting += String.fromCharCode(...new Uint8Array(bytes).subarray(0, greetingLength - greeting.length))
    if (greeting.length < greetingLength) return true
    const isScreen = screenGreeting.test(greeting)
    greeting = null
    if (isScreen) {
      end()
      options.onLegacyRelay?.()
    }
    return isScreen
  }

  socket.addEventListener('open', options.onOpen, { signal })
  socket.addEventListener(
    'message',
    ({ data }: MessageEvent<string | ArrayBuffer>) => {
      if (typeof data === 'string') greeting = null
      else if (isGreeting(data)) return
      if (typeof data !== 'string' || !receive(data)) {
        onError('Could not read browser data. Reconnect or open Full desktop.')
      }
    },
    { signal },
  )
  socket.addEventListener(
    'error',
    () => {
      onError('Could not connect to the remote browser. Reconnect or open Full desktop.')
      socket.close()
    },
    { signal },
  )
  socket.addEventListener(
    'close',
    () => {
      end()
      options.onClosed()
    },
    { signal },
  )
  return { call, close: end }
}
