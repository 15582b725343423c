import { setTimeout as pause } from 'node:timers/promises'
import { createClient, defineInterface } from 'dbus-native'

export interface ShownNotification {
  readonly icon: string
  readonly title: string
  readonly body: string
  readonly hints: object
}

const name = 'org.freedesktop.Notifications'

/**
 * What a desktop does with notifications, with a test in the place of the person. As one that is just being started, it
 * may need a while for its first answer.
 */
export async function startNotificationServer(busAddress: string, firstAnswerMs = 0) {
  const received: ShownNotification[] = []
  const server = defineInterface({
    name,
    methods: {
      GetCapabilities: { out: { capabilities: 'as' }, handler: () => pause(firstAnswerMs, ['body-markup']) },
      Notify: {
        in: { app: 's', replaces: 'u', icon: 's', title: 's', body: 's', actions: 'as', hints: 'a{sv}', timeout: 'i' },
        out: { id: 'u' },
        handler: (notification: ShownNotification) => received.push(notification),
      },
      CloseNotification: {
        in: { id: 'u' },
        handler: ({ id }) => server.emit.NotificationClosed!(id, 3),
      },
    },
    signals: {
      ActionInvoked: { args: { id: 'u', action: 's' } },
      NotificationClosed: { args: { id: 'u', reason: 'u' } },
    },
  })
  const client = createClient({ busAddress })
  await client.export('/org/freedesktop/Notifications', server)
  await client.ownName(name, 4)
  return {
    /** In the order of their ids, which begin at 1. */
    received: received as readonly ShownNotification[],
    click(id: number) {
      server.emit.ActionInvoked!(id, 'default')
      server.emit.NotificationClosed!(id, 2)
    },
    stop: () => client.connection.stream.destroy(),
  }
}
