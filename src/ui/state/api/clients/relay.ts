import { toApiError } from '#shared/api-error.ts'
import type { JsonObject } from '#shared/checks.ts'
import { filledText, object, parseJson, recordOf, text } from '#shared/readers.ts'
import { servicePath } from '#shared/service-call.ts'
import { bridgedCall, type RequestBridge } from '../bridge-transport.ts'
import { relayPage } from '../relay-page.ts'
import type { AgentCall, ApiRequest, Call } from '../request.ts'

export interface RelayOwner {
  readonly organizationId: string
  readonly agentId: string
  /** The member on whose behalf the client asks. */
  readonly requesterId: string
}

export interface RelayOperation {
  readonly id: string
  readonly state: string
  /** A follow-up that the service wants submitted. */
  readonly status_action?: JsonObject | null
  readonly result?: JsonObject | null
}

const relayAnswer = recordOf<{ readonly operation: RelayOperation }>(
  { operation: recordOf<RelayOperation>({ id: filledText, state: text }, { status_action: object, result: object }) },
  {},
)

export function createRelayApi(request: ApiRequest, bridge: RequestBridge) {
  const base = '/agents/{agentId}/orlet/relay'
  return {
    message({ requesterId, ...agent }: RelayOwner) {
      const create = async ({ body, ...call }: Call & { readonly body: JsonObject }) =>
        (await request(`POST ${base}/operations`, { ...agent, ...call }, relayAnswer, { body })).operation
      const readOnce = async (call: Call & { readonly operationId: string }) =>
        (await request(`GET ${base}/operations/{operationId}`, { ...agent, ...call }, relayAnswer)).operation
      return {
        create,
        async read(call: Call & { readonly operationId: string }): Promise<RelayOperation> {
          const operation = await readOnce(call)
          if (!operation.status_action) return operation
          const body = { ...operation.status_action, requester_id: requesterId, key: crypto.randomUUID() }
          await create({ body, signal: call.signal })
          return readOnce(call)
        },
      }
    },

    async downloadFile(call: AgentCall & { readonly fileId: string }) {
      const path = servicePath({ path: `${base}/files/{fileId}`, params: call })
      const answer = await bridgedCall(bridge, { method: 'GET', path, responseType: 'relay-file' }, call.signal)
      if (answer.status < 200 || answer.status > 299)
        throw toApiError(parseJson(new TextDecoder().decode(answer.body)), answer)
      if (!answer.filename) throw new Error('Relay attachment is unavailable.')
      return { filename: answer.filename, blob: new Blob([answer.body], { type: 'application/octet-stream' }) }
    },

    inspect: ({
      query,
      ...call
    }: AgentCall & { readonly query: Readonly<Record<string, string | null | undefined>> }) =>
      request(`GET ${base}/inspection`, call, relayPage, { query }),
  }
}
