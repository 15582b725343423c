import { singleFlight } from '#shared/single-flight.ts'
import type { Notifier } from '../contract.ts'
import { createEvent } from '../event.ts'
import { type Bus, type BusObject, connectSessionBus } from './bus.ts'

const server: BusObject = {
  service: 'org.freedesktop.Notifications',
  path: '/org/freedesktop/Notifications',
  interface: 'org.freedesktop.Notifications',
}

/** At the start of a session the desktop may first have to start its server. */
const answerTimeoutMs = 10_000

interface Connection {
  readonly bus: Bus
  readonly readsMarkup: boolean
}

interface Shown {
  clicked(): void
  closed(): void
}

function escapeMarkup(text: string): string {
  return text.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;')
}

/** The menu entry lends them its icon, and the desktop files them under it. */
export function createNotifier(applicationName: () => string, menuEntry?: string): Notifier {
  const shown = new Map<number, Shown>()
  let connection: Connection | null = null

  const connect = singleFlight(async () => {
    if (connection) return connection
    const bus = await connectSessionBus(answerTimeoutMs)
    try {
      const capabilities = await bus.call<string[]>(server, 'GetCapabilities')
      await bus.watch({ interface: server.interface }, ({ member, body: [id, action] }) => {
        const notification = shown.get(id as number)
        if (member === 'ActionInvoked' && action === 'default') notification?.clicked()
        if (member !== 'NotificationClosed') return
        shown.delete(id as number)
        notification?.closed()
      })
      connection = { bus, readsMarkup: capabilities.includes('body-markup') }
    } catch (error) {
      bus.close()
      throw error
    }
    bus.onEnded(() => {
      connection = null
      const lost = [...shown.values()]
      shown.clear()
      for (const notification of lost) notification.closed()
    })
    return connection
  })

  return {
    isSupported: () =>
      connect().then(
        () => true,
        () => false,
      ),
    create({ title, body, silent }) {
      const events = {
        shown: createEvent(),
        closed: createEvent(),
        failed: createEvent<Error>(),
        clicked: createEvent(),
      }
      let id: number | null = null
      let isClosed = false

      const show = async () => {
        const { bus, readsMarkup } = await connect()
        const { Variant } = await import('dbus-native')
        const hints = [
          ...(silent ? [['suppress-sound', new Variant('b', true)]] : []),
          ...(menuEntry === undefined ? [] : [['desktop-entry', new Variant('s', menuEntry)]]),
        ]
        const text = readsMarkup ? escapeMarkup(body) : body
        id = await bus.call<number>(server, 'Notify', 'susssasa{sv}i', [
          applicationName(),
          0,
          menuEntry ?? '',
          title,
          text,
          ['default', 'Open'],
          hints,
          -1,
        ])
        shown.set(id, { clicked: () => events.clicked.raise(), closed: () => events.closed.raise() })
        events.shown.raise()
        if (isClosed) close()
      }
      const close = () => {
        isClosed = true
        // Gone already when this fails.
        if (id !== null) connection?.bus.call(server, 'CloseNotification', 'u', [id]).catch(() => undefined)
      }

      return {
        show: () => void show().catch((error: Error) => events.failed.raise(error)),
        close,
        onShown: events.shown.subscribe,
        onClosed: events.closed.subscribe,
        onFailed: events.failed.subscribe,
        onClicked: events.clicked.subscribe,
      }
    },
  }
}
