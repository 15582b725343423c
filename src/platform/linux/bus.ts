import { existsSync } from 'node:fs'
import { join } from 'node:path'
import type { DefinedInterface } from 'dbus-native'
import { NotAvailable, type Subscribe } from '../contract.ts'
import { createEvent } from '../event.ts'

export interface BusObject {
  readonly service: string
  readonly path: string
  readonly interface: string
}

export interface BusSignal {
  readonly path: string
  readonly member: string
  readonly body: readonly unknown[]
}

export interface Bus {
  readonly name: string
  /** One result as it is, several as a list. Waits for it as long as the connection allows, or as told here. */
  call<Result = unknown>(
    object: BusObject,
    member: string,
    signature?: string,
    body?: unknown[],
    timeoutMs?: number,
  ): Promise<Result>
  /** Settles once the bus reports them. */
  watch(source: Partial<BusObject>, listener: (signal: BusSignal) => void): Promise<void>
  /** Answers what others ask of an object here. */
  offer(path: string, definition: DefinedInterface): Promise<void>
  /** Makes this connection known under a name that nobody else has. */
  own(name: string): Promise<void>
  close(): void
  readonly onEnded: Subscribe
}

const signalType = 4
const doNotQueue = 4
/** A service that hangs at its start must not hold us up. */
const defaultTimeoutMs = 3000
/** For an answer that may take as long as it likes. */
export const noTimeout = 0

function sessionAddress(): string {
  const { DBUS_SESSION_BUS_ADDRESS: address, XDG_RUNTIME_DIR: runtimeFolder } = process.env
  if (address) return address
  const socket = runtimeFolder && join(runtimeFolder, 'bus')
  if (socket && existsSync(socket))
    return `unix:path=${encodeURI(socket).replaceAll(',', '%2c').replaceAll(';', '%3b')}`
  throw new NotAvailable('This session has no message bus')
}

async function connectBus(busAddress: string, callTimeoutMs = defaultTimeoutMs): Promise<Bus> {
  const { createClient } = await import('dbus-native')
  const client = createClient({ busAddress, plainValues: true, timeout: callTimeoutMs })
  const ended = createEvent()
  // Whoever waits for an answer learns of it; unheard, the event would end the process.
  client.connection.on('error', () => undefined)
  client.connection.on('close', () => ended.raise())
  return {
    get name() {
      return client.name ?? ''
    },
    async call<Result>(
      { service: destination, path, interface: name }: BusObject,
      member: string,
      signature?: string,
      body?: unknown[],
      timeout = callTimeoutMs,
    ) {
      const message = {
        destination,
        path,
        interface: name,
        member,
        ...(signature !== undefined && { signature, body }),
      }
      return (await client.invoke(message, { timeout })) as Result
    },
    async watch(source, listener) {
      const rule = [
        "type='signal'",
        ...(source.interface ? [`interface='${source.interface}'`] : []),
        ...(source.path ? [`path='${source.path}'`] : []),
        ...(source.service ? [`sender='${source.service}'`] : []),
      ].join(',')
      client.connection.on('message', (message) => {
        if (message.type !== signalType || (source.interface && message.interface !== source.interface)) return
        if (source.path && message.path !== source.path) return
        const signal = { path: message.path ?? '', member: message.member ?? '', body: message.body ?? [] }
        // Not before the caller has seen an answer that came in the same breath.
        setImmediate(() => listener(signal))
      })
      await client.watch(rule)
    },
    async offer(path, definition) {
      await client.export(path, definition)
    },
    async own(name) {
      const { isPrimaryOwner } = await client.ownName(name, doNotQueue)
      if (!isPrimaryOwner) throw new Error(`Another program is ${name}`)
    },
    close: () => void client.connection.stream.destroy(),
    onEnded: ended.subscribe,
  }
}

export async function connectSessionBus(callTimeoutMs?: number): Promise<Bus> {
  return connectBus(sessionAddress(), callTimeoutMs)
}

export function connectSystemBus(): Promise<Bus> {
  return connectBus(process.env.DBUS_SYSTEM_BUS_ADDRESS || 'unix:path=/run/dbus/system_bus_socket')
}
