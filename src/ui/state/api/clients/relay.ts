import { toApiError } from '#shared/api-error.ts'
import type { JsonObject } from '#shared/checks.ts'
import { servicePath } from '#shared/service-call.ts'
import { bridgedCall, type RequestBridge } from '../bridge-transport.ts'
import { type ApiRequest, ofAgent } from '../request.ts'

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
  readonly [member: string]: unknown
}

interface OperationAnswer {
  readonly operation: RelayOperation
}

function parseJson(bytes: Uint8Array): unknown {
  try {
    return JSON.parse(new TextDecoder().decode(bytes))
  } catch {
    return null
  }
}

export function createRelayApi(request: ApiRequest, bridge: RequestBridge) {
  return {
    message({ organizationId, agentId, requesterId }: RelayOwner) {
      const create = async (body: JsonObject, signal?: AbortSignal) => {
        const answer = await request<OperationAnswer>(
          'POST /agents/{id}/orlet/relay/operations',
          ofAgent(organizationId, agentId),
          { body, signal },
        )
        return answer.operation
      }
      const readOnce = async (operationId: string, signal?: AbortSignal) => {
        const answer = await request<OperationAnswer>(
          'GET /agents/{id}/orlet/relay/operations/{operation_id}',
          { ...ofAgent(organizationId, agentId), operation_id: operationId },
          { signal },
        )
        return answer.operation
      }
      return {
        create,
        async read(operationId: string, signal?: AbortSignal): Promise<RelayOperation> {
          const operation = await readOnce(operationId, signal)
          if (!operation.status_action) return operation
          await create({ ...operation.status_action, requester_id: requesterId, key: crypto.randomUUID() }, signal)
          return readOnce(operationId, signal)
        },
      }
    },

    async downloadFile(organizationId: string, agentId: string, fileId: string, signal?: AbortSignal) {
      const path = servicePath({
        path: '/agents/{id}/orlet/relay/files/{file_id}',
        params: { ...ofAgent(organizationId, agentId), file_id: fileId },
      })
      const answer = await bridgedCall(bridge, { method: 'GET', path, responseType: 'relay-file' }, signal)
      if (answer.status < 200 || answer.status > 299) throw toApiError(parseJson(answer.body), answer)
      if (!answer.filename) throw new Error('Relay attachment is unavailable.')
      return { filename: answer.filename, blob: new Blob([answer.body], { type: 'application/octet-stream' }) }
    },

    inspect: (
      organizationId: string,
      agentId: string,
      query: Readonly<Record<string, string | null | undefined>>,
      signal?: AbortSignal,
    ) =>
      request<JsonObject>('GET /agents/{id}/orlet/relay/inspection', ofAgent(organizationId, agentId), {
        query,
        signal,
      }),
  }
}
