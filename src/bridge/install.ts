import type { AppInfo } from './records.ts'

export interface BridgeStart {
  readonly operations: readonly string[]
  readonly events: readonly string[]
  readonly arguments: readonly string[]
  readonly platform: string
  /** Application name of each channel. */
  readonly names: Readonly<Record<string, string>>
}

interface Transport {
  call(operation: string, args: readonly unknown[]): Promise<unknown>
  on(event: string, listener: (payload: unknown) => void): () => void
}

/** Runs in the page before its own code, handed over as text: it may use nothing outside its own body. */
export function installBridge(transport: Transport, started: unknown): void {
  const start = started as BridgeStart
  const argument = (name: string): string | undefined =>
    start.arguments.find((text) => text.startsWith(`${name}=`))?.slice(name.length + 1)

  const channel = argument('--quillmar-channel') ?? 'dev'
  if (!Object.hasOwn(start.names, channel)) throw new Error(`Unknown desktop channel: ${channel}`)
  const apiOrigin = argument('--quillmar-api-origin')
  const voiceOrigin = argument('--quillmar-voice-origin')
  const appInfo = Object.freeze({
    name: start.names[channel]!,
    channel: channel as AppInfo['channel'],
    platform: start.platform,
    ...(apiOrigin !== undefined && { apiOrigin }),
    ...(voiceOrigin !== undefined && { voiceOrigin }),
  } satisfies AppInfo)

  const bridge: Record<string, unknown> = { appInfo }
  const groups: Record<string, Record<string, unknown>> = {}
  const add = (name: string, member: unknown) => {
    const [first = '', second] = name.split('.')
    if (second === undefined) bridge[first] = member
    else bridge[first] = Object.assign((groups[first] ??= {}), { [second]: member })
  }
  for (const name of start.operations) {
    if (name !== 'windowVisibility') add(name, (...args: unknown[]) => transport.call(name, args))
  }
  for (const name of start.events) {
    add(name, (listener: (payload: unknown) => void) => transport.on(name, listener))
  }
  for (const group of Object.values(groups)) Object.freeze(group)
  bridge.onWindowVisibility = (listener: (visible: unknown) => void) => {
    let isSettled = false
    const remove = transport.on('onWindowVisibility', (visible) => {
      isSettled = true
      listener(visible)
    })
    transport.call('windowVisibility', []).then(
      (visible) => {
        if (!isSettled) listener(visible)
      },
      () => undefined,
    )
    return () => {
      isSettled = true
      remove()
    }
  }
  Object.defineProperty(globalThis, 'quillmar', { value: Object.freeze(bridge), enumerable: true })
}
