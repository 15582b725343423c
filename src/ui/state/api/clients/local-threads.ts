import type { JsonObject } from '#shared/checks.ts'
import { recordOf } from '#shared/readers.ts'
import { heldDeliveryReceipt, type ThreadDeliveryPolicy, threadDeliveryPolicy } from '../device-records.ts'
import {
  type LocalThreadDetail,
  localThreadDetail,
  type TaskResultsPage,
  taskResultsPage,
} from '../local-thread-records.ts'
import { operationAnswer } from '../record-readers.ts'
import type { AgentCall, ApiRequest, Call, PageCall } from '../request.ts'

const base = '/agents/{agentId}/orlet/local_threads'

const threadAnswer = recordOf<{ readonly thread: LocalThreadDetail }>({ thread: localThreadDetail }, {})
const policyAnswer = recordOf<{ readonly policy: ThreadDeliveryPolicy }>({ policy: threadDeliveryPolicy }, {})
const decisionAnswer = recordOf<{ readonly policy?: ThreadDeliveryPolicy }>({}, { policy: threadDeliveryPolicy })
const taskAnswer = recordOf<{ readonly task: TaskResultsPage }>({ task: taskResultsPage }, {})

type Posted = Call & { readonly body: JsonObject }

/** Makes a thread of a person's computer known to an agent. */
export function createLocalThreadAdoptionApi(request: ApiRequest, agent: AgentCall) {
  return {
    create: async ({ body, ...call }: Posted) =>
      (await request(`POST ${base}`, { ...agent, ...call }, operationAnswer, { body })).operation,

    read: async (call: Call & { readonly operationId: string }) =>
      (await request(`GET ${base}/operations/{operationId}`, { ...agent, ...call }, operationAnswer)).operation,
  }
}

export function createLocalThreadApi(request: ApiRequest, thread: AgentCall & { readonly threadId: string }) {
  const one = `${base}/{threadId}` as const
  return {
    show: async (call: Call = {}) => (await request(`GET ${one}`, { ...thread, ...call }, threadAnswer)).thread,

    create: async ({
      body,
      ...call
    }: Call & { readonly body: { readonly key: string; readonly action: string; readonly arguments: JsonObject } }) =>
      (await request(`POST ${one}/operations`, { ...thread, ...call }, operationAnswer, { body })).operation,

    read: async (call: Call & { readonly operationId: string }) =>
      (await request(`GET ${one}/operations/{operationId}`, { ...thread, ...call }, operationAnswer)).operation,

    deliveryPolicy: async ({ cursor, ...call }: Call & PageCall = {}) =>
      (await request(`GET ${one}/delivery_policy`, { ...thread, ...call }, policyAnswer, { query: { cursor } })).policy,

    updateDeliveryPolicy: async ({ body, ...call }: Posted) =>
      (await request(`PUT ${one}/delivery_policy`, { ...thread, ...call }, policyAnswer, { body })).policy,

    decideDelivery: ({ body, ...call }: Posted & { readonly deliveryId: string }) =>
      request(`PUT ${one}/deliveries/{deliveryId}`, { ...thread, ...call }, decisionAnswer, { body }),

    deliveryReceipt: ({
      expectedVersion,
      ...call
    }: Call & { readonly deliveryId: string; readonly expectedVersion?: number }) =>
      request(`GET ${one}/deliveries/{deliveryId}`, { ...thread, ...call }, heldDeliveryReceipt, {
        query: { expected_version: expectedVersion },
      }),

    taskResult: async ({ cursor, ...call }: Call & PageCall = {}) => {
      const query = { limit: 10, cursor: cursor || undefined }
      return (await request(`GET ${one}/task`, { ...thread, ...call }, taskAnswer, { query })).task
    },
  }
}
