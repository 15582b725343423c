import { createContext, type ReactNode, use } from 'react'

export type SettingsSection = 'appearance' | 'devices' | 'subscriptions'

/** The signed-in workspace, as far as the shell has to know it. */
export interface SettingsWorkspace {
  readonly disposed: boolean
}

/** The agent whose web traffic may go through a computer of its people. */
export interface BrowserTarget {
  readonly name: string
  readonly request: { readonly organizationId: string; readonly agentId: string; readonly generation: number }
}

/**
 * Dialogs that other areas provide, best loaded when they are first opened. Written as methods, so that their
 * properties may ask for the whole workspace, of which the shell knows only a part.
 */
export interface SettingsDialogs {
  devices?(props: { data: SettingsWorkspace; browserTarget?: BrowserTarget | undefined; onClose(): void }): ReactNode
  subscriptions?(props: { data: SettingsWorkspace; onClose(): void }): ReactNode
}

export type OpenSettings = (
  section: SettingsSection,
  data?: SettingsWorkspace | null,
  browserTarget?: BrowserTarget,
) => void

export const SettingsDialogContext = createContext<OpenSettings>(() => {
  throw new Error('Settings open only inside the window shell')
})

export function useOpenSettings(
  section: SettingsSection = 'appearance',
  data?: SettingsWorkspace | null,
  browserTarget?: BrowserTarget,
): () => void {
  const openSettings = use(SettingsDialogContext)
  return () => openSettings(section, data, browserTarget)
}
