import { assertApiOk, unwrapApiResult } from '#shared/api-error.ts'
import { isObject } from '#shared/checks.ts'
import { ignoreFailure } from '../../ignore-failure.ts'
import type { ServiceClient } from '../../service/service-client.ts'
import { bearer } from '../../service/credentials.ts'
import { type BrowserOperationsTarget, type CableOptions, followCable } from './cable.ts'
import { type BrowserOperation, browserOperationIdPattern, readClaimedOperation } from './claimed-operation.ts'
import { browserToolError, type BrowserToolResult } from './tool-result.ts'

export interface ChannelOptions extends Omit<CableOptions, 'target' | 'onPending'> {
  readonly client: ServiceClient
  /** Null while no agent may ask anything of this computer. */
  target(): BrowserOperationsTarget | null
  /** Whether agents may act on this computer now. */
  allowed(deviceId: string): Promise<boolean>
  execute(operation: BrowserOperation): Promise<BrowserToolResult>
}

/** Carries out what agents in the service want of the browsers on this computer, each operation once. */
export interface BrowserOperationsChannel {
  /** Follows the target that holds now. */
  refresh(): void
  /** What is being carried out ends by itself, and is answered. */
  close(): void
}

const requestTimeoutMs = 20_000

const accessOff = () =>
  browserToolError('agent_access_off', 'Agent access is off on this computer. The person can turn it on in Devices.')

export function createBrowserOperationsChannel(options: ChannelOptions): BrowserOperationsChannel {
  const { client, target: findTarget, allowed, execute } = options
  let current: { readonly key: string; close(): void } | null = null

  function follow(target: BrowserOperationsTarget): () => void {
    let isClosed = false
    let isDraining = false
    let hasNews = false

    const call = (method: 'GET' | 'POST', path: string, id?: string, body?: object) =>
      client<unknown>({
        method,
        path: `/devices/{deviceId}/browser_operations${path}`,
        params: { ...target, id },
        headers: { ...bearer(target), Accept: 'application/json' },
        signal: AbortSignal.timeout(requestTimeoutMs),
        ...(body && { body }),
        ...(path.endsWith('/finish') && { answer: 'text' }),
      })

    async function listPending(): Promise<string[]> {
      const answer = await call('GET', '').then(unwrapApiResult, () => null)
      const operations = isObject(answer) && Array.isArray(answer.operations) ? answer.operations : []
      return operations
        .map((operation) => (isObject(operation) ? operation.id : null))
        .filter((id) => typeof id === 'string' && browserOperationIdPattern.test(id)) as string[]
    }

    async function carryOut(id: string): Promise<void> {
      const answer = await call('POST', '/{id}/claim', id, {}).then(unwrapApiResult, () => null)
      const claimed = readClaimedOperation(answer, id)
      if (!claimed || isClosed) return
      const { claim_token, ...operation } = claimed
      const isAllowed = await allowed(target.deviceId).catch(() => false)
      const response = isAllowed ? await execute(operation) : accessOff()
      const finish = async () => assertApiOk(await call('POST', '/{id}/finish', id, { claim_token, response }))
      // The service takes the first that arrives.
      await finish().catch(finish)
    }

    async function drain(): Promise<void> {
      hasNews = true
      if (isDraining) return
      isDraining = true
      try {
        while (hasNews && !isClosed) {
          hasNews = false
          for (const id of await listPending()) {
            if (isClosed) return
            await carryOut(id).catch(() => undefined)
          }
        }
      } finally {
        isDraining = false
      }
    }

    const closeCable = followCable({ ...options, target, onPending: () => ignoreFailure(drain()) })
    return () => {
      isClosed = true
      closeCable()
    }
  }

  function close(): void {
    current?.close()
    current = null
  }

  return {
    refresh() {
      const target = findTarget()
      const key = target && JSON.stringify([target.token, target.organizationId, target.deviceId])
      if (key === (current?.key ?? null)) return
      close()
      if (target) current = { key: key!, close: follow(target) }
    },
    close,
  }
}
