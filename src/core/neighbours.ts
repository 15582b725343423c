import type { BridgeEvents, EventName, OptionalOperations } from '#bridge/operations.ts'
import type { BridgedRequest } from '#bridge/records.ts'
import type { MainWindow, PageCaller, Platform } from '#platform/contract.ts'
import type { ChannelIdentity } from '#shared/channel-identity.ts'
import type { LocalBrowserBridge } from './web-views/local-browser-bridge.ts'
import type { BrowserViews } from './web-views/views.ts'
import type { ShippedRuntime } from './runtime-archive/pin.ts'
import type { Fetch } from './service/platform-fetch.ts'
import type { FindProxy } from './service/proxies.ts'
import type { ServiceClient } from './service/service-client.ts'
import type { OpenSocket } from './service/service-socket.ts'
import type { SessionChangeSteps } from './session-change.ts'
import type { ReadCredentials } from './service/credentials.ts'
import type { ProtectedStorage } from './setup/protected-storage.ts'

/** Arguments come from the page, so every handler checks its own. */
export type BridgeHandler = (caller: PageCaller, ...args: readonly unknown[]) => unknown

/** This computer as the signed-in person has connected it. */
export interface OwnDevice {
  readonly deviceId: string
  readonly userId: string
  readonly organizationId: string
  /** Null when this computer knows nothing of such a link. */
  codexRelay(threadId: string, sourceId: string): Promise<object | null>
}

/** What the core offers to the services beyond the window and the sign-in. */
export interface CoreServices {
  readonly platform: Platform
  readonly identity: ChannelIdentity
  readonly protection: ProtectedStorage
  readonly origin: string
  /** Null in a build without one: what needs it is not offered then. */
  readonly runtime: ShippedRuntime | null
  /** Goes to the service and says which platform asks. */
  readonly fetch: Fetch
  readonly client: ServiceClient
  readonly openSocket: OpenSocket
  readonly findProxy: FindProxy
  readonly browserViews: BrowserViews
  readonly localBrowser: LocalBrowserBridge
  readonly credentials: ReadCredentials
  /** The page's name for the sign-in that holds now. */
  generation(): number
  ownDevice(): OwnDevice | null
  mainWindow(): MainWindow | null
  tellPage<Name extends EventName>(event: Name, payload: BridgeEvents[Name]): void
  /** The device that this computer is, while the person lets agents act on it. */
  lentDevice(): Promise<string | null>
  /** It may be another one from now on, or none. */
  lendingChanged(): void
  /** The quit waits for it. */
  track(work: Promise<unknown>): void
  /** True while the application ends or restarts for an update. */
  isLeaving(): boolean
}

/**
 * How a group of these services (Local agents, devices, the person's browser) takes part in the life of the core. Each
 * hook is called at its fixed place in an order that the composition owns.
 */
export interface Neighbour {
  /** What the page may ask of it. What is missing here is missing on the page. */
  readonly handlers?: { readonly [Name in keyof OptionalOperations]?: BridgeHandler }
  readonly sessionSteps?: Omit<
    SessionChangeSteps,
    'setBackgroundThrottling' | 'closeStreams' | 'closeBrowserViews' | 'resetNotifications' | 'announce'
  >
  /** Throws the sentence that refuses a change of the sign-in, or a restart for an update. */
  beforeSessionChange?(): void
  beforeSessionClear?(): Promise<void>
  /** Somebody could not let go of the sign-in, so it holds on. */
  sessionKept?(): void
  /** May refuse a change of this computer's own setting before it is sent. */
  stageDeliveryPolicy?(url: URL, request: BridgedRequest): Promise<void>
  observeDeliveryPolicy?(answer: unknown): Promise<void>
  /** Settles when the lock of the old sign-in's keys has settled. */
  signedOut?(): Promise<void>
  ownDevice?(): OwnDevice | null
  lentDevice?(): Promise<string | null>
  lendingChanged?(): void
  connectDevice?(): void
  disconnectDevice?(): void
  closePageWork?(): void
  resumed?(): void
  prepareUpdate?(): Promise<void>
  recoverUpdate?(): Promise<void>
  /** False abandons the quit. */
  confirmQuit?(): Promise<boolean>
  beforeQuit?(): Promise<void>
  willQuit?(): void
}

export type Neighbours = Required<Neighbour>

/** All of them as one. */
export function joinNeighbours(all: readonly Neighbour[]): Neighbours {
  const each = (call: (one: Neighbour) => void) => () => all.forEach(call)
  const inTurn = (call: (one: Neighbour) => Promise<void> | undefined) => async () => {
    for (const one of all) await call(one)
  }
  const beforeSessionClear = inTurn((one) => one.beforeSessionClear?.())
  const sessionKept = each((one) => one.sessionKept?.())
  return {
    handlers: Object.assign({}, ...all.map((one) => one.handlers)) as Neighbours['handlers'],
    sessionSteps: Object.assign({}, ...all.map((one) => one.sessionSteps)) as Neighbours['sessionSteps'],
    beforeSessionChange: each((one) => one.beforeSessionChange?.()),
    async beforeSessionClear() {
      try {
        await beforeSessionClear()
      } catch (error) {
        sessionKept()
        throw error
      }
    },
    sessionKept,
    async stageDeliveryPolicy(url, request) {
      for (const one of all) await one.stageDeliveryPolicy?.(url, request)
    },
    async observeDeliveryPolicy(answer) {
      for (const one of all) await one.observeDeliveryPolicy?.(answer)
    },
    signedOut: inTurn((one) => one.signedOut?.()),
    ownDevice: () => all.map((one) => one.ownDevice?.() ?? null).find((device) => device !== null) ?? null,
    async lentDevice() {
      for (const one of all) {
        const deviceId = await one.lentDevice?.()
        if (deviceId) return deviceId
      }
      return null
    },
    lendingChanged: each((one) => one.lendingChanged?.()),
    connectDevice: each((one) => one.connectDevice?.()),
    disconnectDevice: each((one) => one.disconnectDevice?.()),
    closePageWork: each((one) => one.closePageWork?.()),
    resumed: each((one) => one.resumed?.()),
    prepareUpdate: inTurn((one) => one.prepareUpdate?.()),
    recoverUpdate: inTurn((one) => one.recoverUpdate?.()),
    async confirmQuit() {
      for (const one of all) if ((await one.confirmQuit?.()) === false) return false
      return true
    },
    async beforeQuit() {
      // One that hangs or fails must not keep the others from closing what they opened.
      await Promise.allSettled(all.map(async (one) => one.beforeQuit?.()))
    },
    willQuit: each((one) => one.willQuit?.()),
  }
}
