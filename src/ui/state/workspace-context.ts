import { createContext, use, useSyncExternalStore } from 'react'
import type { ApiClient } from './api/api-client.ts'
import type { WorkspaceController, WorkspaceSnapshot } from './controller/types.ts'

export interface WorkspaceAccess {
  readonly workspace: WorkspaceController
  readonly api: ApiClient
}

const WorkspaceContext = createContext<WorkspaceAccess | null>(null)

export const WorkspaceProvider = WorkspaceContext.Provider

export function useWorkspace(): WorkspaceAccess {
  const access = use(WorkspaceContext)
  if (!access) throw new Error('The workspace is missing')
  return access
}

type Select<T> = (snapshot: WorkspaceSnapshot) => T

/**
 * What `select` takes from the controller's snapshot. The snapshot changes with every piece of a reply, so `select`
 * must give a plain value or a part that keeps its identity. Keys typed into the composer are not seen here.
 */
export function useShellOf<T>(workspace: WorkspaceController, select: Select<T>): T {
  return useSyncExternalStore(workspace.subscribeShell, () => select(workspace.getShellSnapshot()))
}

export function useShell<T>(select: Select<T>): T {
  return useShellOf(useWorkspace().workspace, select)
}

/** Like `useShell`, with the composer. */
export function useComposerState<T>(select: Select<T>): T {
  const { workspace } = useWorkspace()
  return useSyncExternalStore(workspace.subscribe, () => select(workspace.getSnapshot()))
}
