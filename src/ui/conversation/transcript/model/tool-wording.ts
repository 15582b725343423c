import type { ToolActivityPart } from '#shared/records/message-part.ts'
import { type ToolWording, toolWordingTable } from './tool-wording-table.ts'

export function capitalizeFirst(text: string): string {
  return text.charAt(0).toUpperCase() + text.slice(1)
}

const lowerFirst = (text: string) => text.charAt(0).toLowerCase() + text.slice(1)

/** The wording of a label. The service may send labels that this version does not know. */
export function toolWording(label: string): ToolWording {
  const known = toolWordingTable.get(label)
  if (known) return known
  const thing = /^Use (.+)$/s.exec(label)?.[1]
  if (thing) return { one: `used ${thing}`, many: `used ${thing} # times`, now: `using ${thing}`, named: false }
  const phrase = lowerFirst(label)
  return { one: phrase, many: `${phrase} ×#`, now: phrase, named: false }
}

/** What several calls of one label did. */
export function repeatedPhrase({ many }: ToolWording, count: number): string {
  // The last "#" is the number's: an unknown label may hold one itself.
  const at = many.lastIndexOf('#')
  return `${many.slice(0, at)}${count}${many.slice(at + 1)}`
}

export function toolLineLabel({ label, status }: Pick<ToolActivityPart, 'label' | 'status'>): string {
  if (status === 'failed') return `Couldn't ${lowerFirst(label)}`
  if (status === 'unknown') return label
  const { now, one } = toolWording(label)
  return capitalizeFirst(status === 'running' ? now : one)
}

type AppTool = Pick<ToolActivityPart, 'label' | 'detail' | 'app_name'>

/** What was done in an app, which says more than that an app was used. Begins with the app's name as it is written. */
export function appToolDetail({ label, detail, app_name }: AppTool): string | null {
  if (label !== 'Use app' || !detail) return null
  const appName = app_name?.trim() ?? ''
  const [firstWord = ''] = detail.split(/\s/, 1)
  const squeezed = appName.toLowerCase().replace(/\s+/g, '')
  return squeezed !== '' && firstWord.toLowerCase() === squeezed ? appName + detail.slice(firstWord.length) : detail
}
