import type { ApiClient } from '#ui/state/api/api-client.ts'
import type { AppConnection } from '#ui/state/api/records.ts'

type Ownership = Pick<AppConnection, 'ownership'>

export interface ConnectFlowOptions {
  readonly api: Pick<ApiClient, 'store' | 'personal'>
  readonly organizationId: string
  /** The agent that gets the account once the person has signed in. */
  readonly agentId?: string | undefined
  /** False once the screen behind it has closed. */
  isCurrent(): boolean
  /** Opens the address that it is given, for the person who is signed in now. */
  openPage(getAddress: () => Promise<string | null>): Promise<void>
  /** Reads the lists again in which the account stands. */
  refresh(): Promise<unknown>
}

type OpenSignIn = (connection: Pick<AppConnection, 'id'> & Ownership) => Promise<void>

export interface ConnectFlow extends Pick<ConnectFlowOptions, 'isCurrent' | 'refresh'> {
  /** Has the person sign in at the app. */
  readonly authorize: OpenSignIn
  /** The same without reading the lists again. */
  readonly openSignIn: OpenSignIn
  /** Makes an account, then has the person sign in. */
  connect(app: { readonly toolkit: string; readonly name: string } & Ownership): Promise<void>
  /** Fails once the screen has closed. */
  check(): void
}

/** The way to a connected account. It ends at the next step when its screen has closed. */
export function createConnectFlow(options: ConnectFlowOptions): ConnectFlow {
  const { organizationId, agentId, isCurrent, openPage, refresh } = options
  const apiFor = ({ ownership }: Ownership) => options.api[ownership === 'personal' ? 'personal' : 'store']

  const check = () => {
    if (!isCurrent()) throw new Error('The store closed. Reopen it to continue connecting.')
  }

  const openSignIn: OpenSignIn = async (connection) => {
    check()
    await openPage(async () => {
      const answer = await apiFor(connection).authorize({
        organizationId,
        connectionId: connection.id,
        callback: 'app',
        ...(agentId !== undefined && { enableForAgent: agentId }),
      })
      check()
      return answer.redirect_url ?? null
    })
    check()
  }

  /** A new account may be there, also without an answer, and its row offers to go on. An older one may be gone. */
  const readAgain = async (error: unknown): Promise<never> => {
    if (isCurrent()) await refresh().catch(() => undefined)
    throw error
  }

  const authorize: OpenSignIn = async (connection) => {
    await openSignIn(connection).catch(readAgain)
    await refresh()
  }

  return {
    isCurrent,
    refresh,
    authorize,
    openSignIn,
    check,
    async connect({ toolkit, name, ownership }) {
      check()
      const { id } = await apiFor({ ownership }).create({ organizationId, toolkit, name }).catch(readAgain)
      await authorize({ id, ownership })
    },
  }
}
