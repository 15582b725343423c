import type { DesktopBridge } from '#bridge/operations.ts'

interface Person {
  readonly organizationId: string
  readonly viewerId: string
}

/** Opens the page where the person signs in to an app, unless somebody else has signed in here meanwhile. */
export async function authorizeConnection(
  bridge: Partial<Pick<DesktopBridge, 'status' | 'openIntegrationAuthorization'>>,
  { organizationId, viewerId }: Person,
  getAddress: () => Promise<string | null>,
): Promise<void> {
  const session = await bridge.status?.()
  const isTheirs =
    session?.state === 'signed_in' && session.userId === viewerId && session.organizationId === organizationId
  if (!isTheirs || !bridge.openIntegrationAuthorization) throw new Error('Sign in again to connect an app.')
  const url = await getAddress()
  if (url !== null) await bridge.openIntegrationAuthorization({ url, generation: session.navigationGeneration })
}
