import type { CentreView } from './centre-view.ts'
import { onDemand, type ScreenOnDemand } from './on-demand.tsx'

export type WorkspaceScreen = Exclude<CentreView, 'conversation'>

/**
 * The large screens that take the place of the conversation, each loaded when it is first needed. This is the only file
 * that knows them. The controls that open a screen are drawn only when it is here.
 */
export const workspaceScreens: { readonly [Name in WorkspaceScreen]?: ScreenOnDemand } = {
  'mission-control': onDemand(async () => (await import('./mission-control/mission-control.tsx')).MissionControl),
  apps: onDemand(async () => (await import('./apps/desktop-apps.tsx')).DesktopApps),
  creation: onDemand(async () => (await import('./creation/creation-screen.tsx')).CreationScreen),
  store: onDemand(async () => (await import('./store/store-screen.tsx')).StoreScreen),
}
