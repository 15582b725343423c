import type { JsonObject } from '#shared/checks.ts'
import type { DeviceControlOperation } from '../records.ts'
import { type ApiRequest, ofAgent } from '../request.ts'

interface OperationAnswer {
  readonly operation: DeviceControlOperation
}

const base = '/agents/{id}/orlet/local_threads' as const

/** Makes a thread of a person's computer known to an agent. */
export function createLocalThreadAdoptionApi(request: ApiRequest, organizationId: string, agentId: string) {
  const agent = ofAgent(organizationId, agentId)
  return {
    create: async (body: JsonObject, signal?: AbortSignal) =>
      (await request<OperationAnswer>(`POST ${base}`, agent, { body, signal })).operation,

    read: async (operationId: string, signal?: AbortSignal) => {
      const params = { ...agent, operation_id: operationId }
      return (await request<OperationAnswer>(`GET ${base}/operations/{operation_id}`, params, { signal })).operation
    },
  }
}

export function createLocalThreadApi(request: ApiRequest, organizationId: string, agentId: string, threadId: string) {
  const thread = { ...ofAgent(organizationId, agentId), local_thread_id: threadId }
  const one = `${base}/{local_thread_id}` as const
  const deliveryOf = (deliveryId: string) => ({ ...thread, delivery_id: deliveryId })
  return {
    show: async (signal?: AbortSignal) =>
      (await request<{ thread: JsonObject }>(`GET ${one}`, thread, { signal })).thread,

    create: async (
      body: { readonly key: string; readonly action: string; readonly arguments: JsonObject },
      signal?: AbortSignal,
    ) => (await request<OperationAnswer>(`POST ${one}/operations`, thread, { body, signal })).operation,

    read: async (operationId: string, signal?: AbortSignal) => {
      const params = { ...thread, operation_id: operationId }
      return (await request<OperationAnswer>(`GET ${one}/operations/{operation_id}`, params, { signal })).operation
    },

    deliveryPolicy: async (cursor?: string | null, signal?: AbortSignal) =>
      (await request<{ policy: JsonObject }>(`GET ${one}/delivery_policy`, thread, { query: { cursor }, signal }))
        .policy,

    updateDeliveryPolicy: async (body: JsonObject, signal?: AbortSignal) =>
      (await request<{ policy: JsonObject }>(`PUT ${one}/delivery_policy`, thread, { body, signal })).policy,

    decideDelivery: (deliveryId: string, body: JsonObject, signal?: AbortSignal) =>
      request<{ policy?: JsonObject }>(`PUT ${one}/deliveries/{delivery_id}`, deliveryOf(deliveryId), { body, signal }),

    deliveryReceipt: (deliveryId: string, signal?: AbortSignal, expectedVersion?: number) =>
      request<JsonObject>(`GET ${one}/deliveries/{delivery_id}`, deliveryOf(deliveryId), {
        query: { expected_version: expectedVersion },
        signal,
      }),

    taskResult: async (cursor?: string | null, signal?: AbortSignal) => {
      const query = { limit: 10, cursor: cursor || undefined }
      return (await request<{ task: JsonObject }>(`GET ${one}/task`, thread, { query, signal })).task
    },

    disconnectRelay: async (signal?: AbortSignal) =>
      (await request<{ thread: JsonObject }>(`DELETE ${one}/relay`, thread, { signal })).thread,
  }
}
