import { menuSeparator, type TrayLine, type TrayView } from '../contract.ts'

interface ShownLine extends TrayLine {
  readonly id: number
  readonly isSeparator: boolean
}

/** Keeps the number of each line for good: a click on a menu that has changed meanwhile must not reach another one. */
function createNumbering() {
  const numbers = new Map<string, number>()
  return (menu: TrayView['menu']): readonly ShownLine[] =>
    menu.map((line, place) => {
      const isSeparator = line === menuSeparator
      const key = isSeparator ? `separator ${place}` : `line ${line.label}`
      const id = numbers.get(key) ?? numbers.size + 1
      numbers.set(key, id)
      return isSeparator ? { id, isSeparator, label: '' } : { ...line, id, isSeparator }
    })
}

export const constant = (type: string, value: unknown) => ({ type, access: 'read', value }) as const

/** The menu of an icon, which the panel draws. */
export async function createTrayMenu() {
  const { defineInterface, Variant } = await import('dbus-native')
  const numbered = createNumbering()
  let lines: readonly ShownLine[] = []
  let revision = 1

  const root = { 'children-display': new Variant('s', 'submenu') }
  const propertiesOf = ({ isSeparator, label, run }: ShownLine) =>
    isSeparator
      ? { type: new Variant('s', 'separator') }
      : // An underscore would mark the letter that chooses the line.
        { label: new Variant('s', label.replaceAll('_', '__')), enabled: new Variant('b', run !== undefined) }
  const layoutOf = (line: ShownLine) => new Variant('(ia{sv}av)', [line.id, propertiesOf(line), []])
  const choose = (id: number, event: string) => {
    if (event === 'clicked') lines.find((line) => line.id === id)?.run?.()
  }

  const definition = defineInterface({
    name: 'com.canonical.dbusmenu',
    properties: {
      Version: constant('u', 3),
      TextDirection: constant('s', 'ltr'),
      Status: constant('s', 'normal'),
      IconThemePath: constant('as', []),
    },
    methods: {
      GetLayout: {
        in: { parent: 'i', depth: 'i', names: 'as' },
        out: { revision: 'u', layout: '(ia{sv}av)' },
        handler: ({ parent }: { parent: number }) => {
          const line = lines.find(({ id }) => id === parent)
          return { revision, layout: line ? [line.id, propertiesOf(line), []] : [0, root, lines.map(layoutOf)] }
        },
      },
      GetGroupProperties: {
        in: { ids: 'ai', names: 'as' },
        out: { properties: 'a(ia{sv})' },
        handler: ({ ids }: { ids: readonly number[] }) => {
          const all = [[0, root] as const, ...lines.map((line) => [line.id, propertiesOf(line)] as const)]
          return all.filter(([id]) => ids.length === 0 || ids.includes(id))
        },
      },
      Event: {
        in: { id: 'i', event: 's', data: 'v', time: 'u' },
        handler: ({ id, event }: { id: number; event: string }) => choose(id, event),
      },
      EventGroup: {
        in: { events: 'a(isvu)' },
        out: { unknown: 'ai' },
        handler: ({ events }: { events: readonly (readonly [number, string])[] }) => {
          for (const [id, event] of events) choose(id, event)
          return []
        },
      },
      AboutToShow: { in: { id: 'i' }, out: { hasChanged: 'b' }, handler: () => false },
      AboutToShowGroup: {
        in: { ids: 'ai' },
        out: { changed: 'ai', unknown: 'ai' },
        handler: () => ({ changed: [], unknown: [] }),
      },
    },
    signals: { LayoutUpdated: { args: { revision: 'u', parent: 'i' } } },
  })

  return {
    definition,
    show(menu: TrayView['menu']) {
      lines = numbered(menu)
      revision += 1
      definition.emit.LayoutUpdated!(revision, 0)
    },
  }
}
