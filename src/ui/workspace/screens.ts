import { type ComponentType, lazy } from 'react'
import type { CentreView } from './centre-view.ts'

export type WorkspaceScreen = Exclude<CentreView, 'conversation'>

/**
 * The large screens that take the place of the conversation, each loaded when it is first shown. This is the only file
 * that knows them. The controls that open a screen are drawn only when it is here.
 */
export const workspaceScreens: { readonly [Name in WorkspaceScreen]?: ComponentType } = {
  creation: lazy(async () => ({
    default: (await import('#ui/agent/creation/agent-create-panel.tsx')).AgentCreatePanel,
  })),
}
