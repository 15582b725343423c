import { useCallback, useEffect, useRef } from 'react'
import { pageBridge } from '#ui/base/common/page-bridge.ts'
import { authorizeConnection } from '#ui/conversation/requests/store/authorize-connection.ts'
import { useWorkspace } from '#ui/state/workspace-context.ts'
import { type ConnectFlow, createConnectFlow } from './connect-flow.ts'

/** True until the screen closes. */
function useIsCurrent(): () => boolean {
  const isOpen = useRef(true)
  useEffect(() => {
    isOpen.current = true
    return () => {
      isOpen.current = false
    }
  }, [])
  return useCallback(() => isOpen.current, [])
}

/** Opens a sign-in page of an app, unless the screen has closed or somebody else has signed in here meanwhile. */
export function useOpenAuthorization() {
  const { workspace } = useWorkspace()
  const isCurrent = useIsCurrent()
  return async (getAddress: () => Promise<string | null>): Promise<void> => {
    const { session, organizationId } = workspace.getShellSnapshot()
    const viewerId = session.state === 'signed_in' ? session.userId : null
    if (!viewerId || organizationId === null) throw new Error('Sign in again to connect an app.')
    await authorizeConnection(pageBridge, { organizationId, viewerId }, async () => {
      const address = await getAddress()
      return isCurrent() ? address : null
    })
  }
}

export interface ConnectFlowUse {
  organizationId: string
  agentId?: string | undefined
  refresh: () => Promise<unknown>
}

export function useConnectFlow({ organizationId, agentId, refresh }: ConnectFlowUse): ConnectFlow {
  const { api } = useWorkspace()
  const openPage = useOpenAuthorization()
  const isCurrent = useIsCurrent()
  return createConnectFlow({ api, organizationId, agentId, isCurrent, openPage, refresh })
}
