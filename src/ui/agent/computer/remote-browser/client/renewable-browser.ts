import { pause } from '#shared/clock.ts'
import type { Size } from '#shared/page-stream/pointer.ts'
import { createSnapshotStore } from '#shared/snapshot-store.ts'
import { createRemoteBrowserClient, type RemoteBrowserClientOptions } from './client.ts'
import { initialSnapshot, type RemoteBrowserClient, type RemoteBrowserSnapshot } from './snapshot.ts'

export interface RenewableBrowser extends RemoteBrowserClient {
  /**
   * Goes over to this address. An address that is in use already changes nothing, unless its connection is lost or
   * `isWanted` says that the person asks for a new one.
   */
  connect(address: string, isWanted?: boolean): void
}

export type RenewableBrowserOptions = Pick<
  RemoteBrowserClientOptions,
  'address' | 'onFrame' | 'onLegacyRelay' | 'openSocket' | 'rememberedTargetId' | 'active'
>

/** Input that the old connection has not confirmed by then is taken as lost. */
const settleMs = 1000
const maxHeldInputs = 500

interface Line {
  readonly client: RemoteBrowserClient
  readonly address: string
}

/**
 * One browser over the short-lived addresses that lead to it. The old connection serves until the new one shows the same
 * tab, so that neither the picture nor a letter is lost on the way.
 */
export function createRenewableBrowser(options: RenewableBrowserOptions): RenewableBrowser {
  const store = createSnapshotStore<RemoteBrowserSnapshot>(initialSnapshot)
  let next: Line | null = null
  let isActive = options.active ?? true
  let isClosed = false
  let viewport: { size: Size; pixelRatio: number } | undefined
  let isHandingOver = false
  const unconfirmed = new Set<Promise<void>>()
  /** What was typed while no connection could take it. */
  let held: (() => void)[] = []

  let current = open(options.address)
  const client = () => current.client
  const isLost = () => client().getSnapshot().status === 'disconnected'

  function publish(): void {
    const snapshot = client().getSnapshot()
    store.set(isLost() && next ? { ...snapshot, status: 'connecting' } : snapshot)
  }

  function open(address: string): Line {
    const { activeId, extensions, extensionCatalog, extensionActionsAvailable } = store.getSnapshot()
    const line: Line = {
      address,
      client: createRemoteBrowserClient({
        ...options,
        address,
        active: isActive,
        rememberedTargetId: activeId ?? options.rememberedTargetId ?? null,
        extensions: { extensions, extensionCatalog, extensionActionsAvailable },
        viewport,
        onFrame(frame) {
          // The first picture of the new connection replaces the last one of the old.
          if (next === line) followNext()
          if (current === line) options.onFrame(frame)
          else frame.acknowledge()
        },
      }),
    }
    line.client.subscribe(() => {
      if (next === line) followNext()
      else if (current === line) {
        publish()
        if (next) followNext()
      }
    })
    return line
  }

  /** Whether the new connection shows what the old one showed. */
  function isNextReady({ client: coming }: Line): boolean {
    const { status, pageReady, standstill, tabs } = coming.getSnapshot()
    if (status === 'disconnected') return isLost()
    const isShown = pageReady || tabs.length === 0 || !isActive || (standstill !== null && isLost())
    // What an extension has opened belongs to the old connection.
    return status === 'ready' && isShown && (isLost() || client().getSnapshot().extensionPopup === null)
  }

  function followNext(): void {
    if (!next || isHandingOver) return
    if (isNextReady(next)) void handOver(next)
    else if (next.client.getSnapshot().status === 'disconnected') {
      void next.client.close()
      next = null
      publish()
    }
  }

  async function handOver(line: Line): Promise<void> {
    isHandingOver = true
    // The two connections may overtake each other, and letters with them.
    if (!isLost()) await Promise.race([Promise.allSettled(unconfirmed), pause(settleMs)])
    if (!isClosed && next === line) {
      const old = current
      current = line
      next = null
      // Only then does the page listen to the size that the new connection tells.
      const isFitted = old.client.close().then(line.client.refit)
      await Promise.race([isFitted, pause(settleMs)])
    }
    isHandingOver = false
    if (isClosed) return
    publish()
    for (const send of held.splice(0)) send()
    followNext()
  }

  const mustHold = () => isHandingOver || (isLost() && next !== null)

  const browser: RenewableBrowser = {
    select: (targetId) => client().select(targetId),
    newTab: (address) => client().newTab(address),
    closeTab: (targetId) => client().closeTab(targetId),
    navigate: (address) => client().navigate(address),
    reload: () => client().reload(),
    travel: (step) => client().travel(step),
    answerDialog: (accept, text) => client().answerDialog(accept, text),
    copy: (kind) => client().copy(kind),
    takeList: (kind) => client().takeList(kind),
    chooseFromList: (index, kind) => client().chooseFromList(index, kind),
    bringSelectedTabToFront: () => client().bringSelectedTabToFront(),
    refreshExtensions: () => client().refreshExtensions(),
    loadExtension: (folder) => client().loadExtension(folder),
    runExtension: (id) => client().runExtension(id),
    streamExtensionPopup: (targetId) => client().streamExtensionPopup(targetId),
    closeExtensionPopup: () => client().closeExtensionPopup(),
    manageExtensions: () => client().manageExtensions(),
    getSnapshot: store.getSnapshot,
    subscribe: store.subscribe,

    connect(address, isWanted = false) {
      const latest = next ?? current
      const isLatestLost = latest.client.getSnapshot().status === 'disconnected'
      if (isClosed || (latest.address === address && !isWanted && !isLatestLost)) return
      void next?.client.close()
      next = open(address)
      publish()
    },

    setActive(active) {
      isActive = active
      current.client.setActive(active)
      next?.client.setActive(active)
    },

    resize(size, pixelRatio) {
      viewport = { size, pixelRatio }
      current.client.resize(size, pixelRatio)
      next?.client.resize(size, pixelRatio)
    },

    async input(...input) {
      if (mustHold()) {
        if (held.length < maxHeldInputs) held.push(() => void browser.input(...input))
        return
      }
      const taken = client().input(...input)
      unconfirmed.add(taken)
      await taken
      unconfirmed.delete(taken)
    },

    refit: () => client().refit(),

    async close() {
      isClosed = true
      held = []
      await Promise.all([current.client.close(), next?.client.close()])
    },
  }
  return browser
}
