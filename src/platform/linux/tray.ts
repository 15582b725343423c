import { readFile } from 'node:fs/promises'
import type { Tray } from '../contract.ts'
import { connectSessionBus } from './bus.ts'
import { constant, createTrayMenu } from './tray-menu.ts'

/** Takes the icons of all programs, and hands them to whichever panel shows them. */
const watcher = 'org.kde.StatusNotifierWatcher'
const itemPath = '/StatusNotifierItem'
const menuPath = '/MenuBar'

export const tray: Tray = {
  async open({ title, picture, clicked }) {
    const [{ readPng }, { defineInterface }] = await Promise.all([import('./png.ts'), import('dbus-native')])
    const { width, height, data } = readPng(await readFile(picture))
    const menu = await createTrayMenu()
    const bus = await connectSessionBus()
    let tooltip = title
    // The panel waits for an answer, and must not wait for what follows.
    const click = () => {
      clicked()
    }
    const item = defineInterface({
      name: 'org.kde.StatusNotifierItem',
      properties: {
        Category: constant('s', 'ApplicationStatus'),
        Id: constant('s', title),
        Title: constant('s', title),
        Status: constant('s', 'Active'),
        WindowId: constant('i', 0),
        IconName: constant('s', ''),
        IconPixmap: constant('a(iiay)', [[width, height, data]]),
        ToolTip: { type: '(sa(iiay)ss)', access: 'read', get: () => ['', [], tooltip, ''] },
        ItemIsMenu: constant('b', false),
        Menu: constant('o', menuPath),
      },
      methods: {
        Activate: { in: { x: 'i', y: 'i' }, handler: click },
        SecondaryActivate: { in: { x: 'i', y: 'i' }, handler: click },
        ContextMenu: { in: { x: 'i', y: 'i' }, handler: () => undefined },
        Scroll: { in: { delta: 'i', orientation: 's' }, handler: () => undefined },
      },
      signals: { NewToolTip: {} },
    })
    const name = `org.kde.StatusNotifierItem-${process.pid}-1`
    const register = async () => {
      // Without a panel there is nobody to tell.
      await bus
        .call(
          { service: watcher, path: '/StatusNotifierWatcher', interface: watcher },
          'RegisterStatusNotifierItem',
          's',
          [name],
        )
        .catch(() => undefined)
    }
    try {
      await bus.offer(itemPath, item)
      await bus.offer(menuPath, menu.definition)
      await bus.own(name)
      // The panel may start after us, or anew.
      await bus.watch(
        { path: '/org/freedesktop/DBus', interface: 'org.freedesktop.DBus' },
        ({ member, body: [changed, , owner] }) => {
          if (member === 'NameOwnerChanged' && changed === watcher && owner !== '') void register()
        },
      )
    } catch (error) {
      bus.close()
      throw error
    }
    void register()

    return {
      show(view) {
        menu.show(view.menu)
        tooltip = view.tooltip
        item.emit.NewToolTip!()
      },
      remove: bus.close,
    }
  },
}
