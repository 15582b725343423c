import { isObject } from '#shared/checks.ts'
import type { SettingsSection } from '#ui/base/shell/settings-dialogs.ts'

/** A page of the settings that an agent wants to show, and what to look at there. */
export interface UiAction {
  readonly section: SettingsSection
  readonly focus?: string
}

const pages: Readonly<Record<SettingsSection, { readonly name: string; readonly targets: readonly unknown[] }>> = {
  appearance: { name: 'Appearance', targets: ['mode', 'theme', 'colors', 'translucent'] },
  devices: { name: 'Devices', targets: [] },
  subscriptions: { name: 'Subscriptions', targets: [] },
}

export const pageNameOf = ({ section }: UiAction): string => pages[section].name

/** Null for everything that an agent may not ask for. */
export function parseUiAction(value: unknown): UiAction | null {
  if (!isObject(value) || value.name !== 'open_settings' || typeof value.section !== 'string') return null
  if (!Object.hasOwn(pages, value.section)) return null
  const section = value.section as SettingsSection
  if (value.focus === undefined) return { section }
  return pages[section].targets.includes(value.focus) ? { section, focus: value.focus as string } : null
}

/** The mark of the element that the action points at. */
export const targetOf = ({ section, focus }: UiAction): string =>
  focus === undefined ? `settings.${section}` : `${section}.${focus}`
