import { isApiStatus, isRefusal } from '#shared/api-error.ts'
import { isText, type JsonObject } from '#shared/checks.ts'
import type { ReadableStore } from '#shared/snapshot-store.ts'
import { createSnapshotStore } from '#shared/snapshot-store.ts'
import type { ApiClient } from '../api/api-client.ts'
import type { DeviceControlOperation } from '../api/records.ts'
import type { LocalThreadIntent } from '../cache/rows.ts'
import type { LocalThreadDraftStore } from '../cache/types.ts'
import { type ControlOperation, isControlOperationId } from '../delivery/control-operation.ts'
import { readLocalThreadResult } from '../delivery/local-thread-result.ts'
import { sendControlIntent } from './send-control-intent.ts'

/** A conversation of a coding agent on a computer that a cloud agent is to take over. */
export interface AdoptionRequest {
  readonly device_id: string
  readonly provider: 'codex' | 'claude'
  readonly thread_id: string
}

export interface ThreadAdoptionState {
  readonly receipt: DeviceControlOperation | null
  readonly error: string | null
  readonly busy: boolean
  /** A request is saved: it may have been carried out, so no other one follows. */
  readonly pending: boolean
  readonly canDismiss: boolean
}

export interface ThreadAdoption extends ReadableStore<ThreadAdoptionState> {
  start(request: AdoptionRequest): Promise<void>
  /** Goes on with the saved request. Nothing is sent twice. */
  check(): Promise<void>
  /** True when the request is forgotten. */
  dismiss(): boolean
  /** Forgets the request: what it was for has come about. */
  settle(): void
  stop(): void
}

const action = 'threads.adopt'
const devicePattern = /^device_registration_[A-Za-z0-9_-]{1,160}$/
const threadPattern = /^[A-Za-z0-9_-]{1,200}$/

/** A request that came back from the disk, or null when it is none that this version could have sent. */
export function readAdoptionRequest({
  key,
  action: saved,
  arguments: given,
}: LocalThreadIntent): AdoptionRequest | null {
  const { device_id: device, provider, thread_id: thread } = given
  const isValid =
    saved === action &&
    isText(key, 512) &&
    devicePattern.test(String(device)) &&
    (provider === 'codex' || provider === 'claude') &&
    threadPattern.test(String(thread))
  return isValid ? (given as unknown as AdoptionRequest) : null
}

const isFor = ({ device_id, provider }: AdoptionRequest, operation: DeviceControlOperation): boolean =>
  isControlOperationId(operation.id) &&
  operation.action === action &&
  operation.device_id === device_id &&
  operation.provider === provider

/** Under which name Relay knows the conversation, or null when the receipt does not say that it was taken over. */
export function adoptedThreadKey(request: AdoptionRequest, operation: DeviceControlOperation): string | null {
  const references = operation.references as JsonObject | null | undefined
  const isAdopted =
    isFor(request, operation) && operation.state === 'completed' && references?.thread_id === request.thread_id
  return isAdopted ? `local.${operation.id}` : null
}

interface AdoptionOptions {
  readonly api: ReturnType<ApiClient['localThreadAdoption']>
  readonly draft: LocalThreadDraftStore
  /** Makes the conversation one that both write into. */
  link(sourceKey: string): Promise<void>
}

/** Has a cloud agent take over a conversation, once, whatever happens to the line, the page or the application. */
export function createThreadAdoption({ api, draft, link }: AdoptionOptions): ThreadAdoption {
  const stay = new AbortController()
  /** The request of which is known that nothing will come any more. */
  const over = createSnapshotStore<string | null>(null)

  const giveUp = (intent: LocalThreadIntent, error: unknown): never => {
    over.set(intent.key)
    throw error
  }

  async function run(intent: LocalThreadIntent): Promise<void> {
    if (draft.getSnapshot().draft.busy || stay.signal.aborted) return
    over.set(null)
    const request = readAdoptionRequest(intent)
    const checked = (): AdoptionRequest =>
      request ??
      giveUp(
        intent,
        new Error('The saved adoption request is invalid. Inspect its receipt before starting another adoption.'),
      )
    const isLinked = await sendControlIntent({
      ...{ draft, intent, signal: stay.signal },
      api: {
        create: ({ body, signal }) =>
          api
            .create({ body: { ...checked(), key: body.key }, signal })
            .catch((error: unknown) => (isFinal(error) ? giveUp(intent, error) : Promise.reject(error))),
        read: (call) =>
          api.read(call).catch((error: unknown) => {
            const isLost = isApiStatus(error, 404) || isApiStatus(error, 410)
            return isLost ? giveUp(intent, error) : Promise.reject(error)
          }),
      },
      reported(receipt) {
        if (receipt && !isFor(checked(), receipt)) {
          giveUp(intent, new Error('The computer returned a different adoption receipt.'))
        }
      },
      async finish(operation: ControlOperation) {
        const key = adoptedThreadKey(checked(), operation)
        if (key !== null) return link(key)
        if (['completed', 'failed', 'expired'].includes(operation.state)) over.set(intent.key)
        readLocalThreadResult(operation)
        throw new Error('The computer did not confirm this native conversation. Check the same request.')
      },
    })
    if (isLinked) forget()
  }

  /** A sign-in that has ended, or too many requests, say nothing about this one. */
  const isFinal = (error: unknown) => isRefusal(error) && !isApiStatus(error, 401) && !isApiStatus(error, 429)

  function forget(): void {
    draft.update((value) => ({ ...value, intent: null, receipt: null, error: null, busy: false }))
  }

  let known: ThreadAdoptionState | null = null
  let knownOf: readonly unknown[] = []

  function getSnapshot(): ThreadAdoptionState {
    const { draft: value, error: saveError } = draft.getSnapshot()
    const parts = [value, saveError, over.getSnapshot()]
    if (known && parts.every((part, place) => part === knownOf[place])) return known
    const { intent, receipt, error, busy } = value
    knownOf = parts
    known = {
      ...{ receipt, error: saveError ?? error, busy, pending: intent !== null },
      canDismiss:
        !busy &&
        intent !== null &&
        (over.getSnapshot() === intent.key || receipt?.state === 'failed' || receipt?.state === 'expired'),
    }
    return known
  }

  return {
    getSnapshot,
    subscribe(listener) {
      const ends = [draft.subscribe(listener), over.subscribe(listener)]
      return () => ends.forEach((end) => end())
    },
    async start({ device_id, provider, thread_id }) {
      if (draft.getSnapshot().draft.intent) throw new Error('Check the saved adoption request first.')
      await run({ key: crypto.randomUUID(), action, arguments: { device_id, provider, thread_id } })
    },
    async check() {
      const { intent } = draft.getSnapshot().draft
      if (intent) await run(intent)
    },
    dismiss() {
      if (!getSnapshot().canDismiss) return false
      forget()
      return true
    },
    settle() {
      const { intent, busy } = draft.getSnapshot().draft
      if (intent && !busy) forget()
    },
    stop: () => stay.abort(),
  }
}
