import type { ComponentType } from 'react'
import { lateComponent } from '#ui/base/common/late-component.tsx'
import type { CentreView } from './centre-view.ts'
import { LocalAgentScreen } from './local-agent/late-screen.ts'

const screen = (load: () => Promise<ComponentType>) => lateComponent(load, { isRare: true })

export type WorkspaceScreen = Exclude<CentreView, 'conversation'>

/** The large screens that take the place of the conversation, each loaded when it is first needed. */
export const workspaceScreens: Readonly<Record<WorkspaceScreen, ReturnType<typeof screen>>> = {
  'mission-control': screen(async () => (await import('./mission-control/mission-control.tsx')).MissionControl),
  apps: screen(async () => (await import('./apps/desktop-apps.tsx')).DesktopApps),
  creation: screen(async () => (await import('./creation/creation-screen.tsx')).CreationScreen),
  'local-agent': LocalAgentScreen,
  store: screen(async () => (await import('./store/store-screen.tsx')).StoreScreen),
}
