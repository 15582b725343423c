import type { JsonObject } from '#shared/checks.ts'
import type { Device, DeviceGrantsAnswer, DevicesPage, ListedRecord } from '../records.ts'
import { type ApiRequest, inOrganization } from '../request.ts'

interface DeviceAnswer {
  readonly device: Device
}

export interface ControlMessagesPage {
  readonly messages: readonly ListedRecord[]
  readonly next_cursor?: string | null
}

export function createDevicesApi(request: ApiRequest) {
  const base = '/devices/{device_registration_id}' as const
  const of = (organizationId: string, deviceId: string) => ({
    organization_id: organizationId,
    device_registration_id: deviceId,
  })
  const ofGrant = (organizationId: string, deviceId: string, grantId: string) => ({
    ...of(organizationId, deviceId),
    device_grant_id: grantId,
  })
  const posts =
    <T>(path: string) =>
    (organizationId: string, deviceId: string, body: JsonObject) =>
      request<T>(`POST ${base}/${path}`, of(organizationId, deviceId), { body })

  return {
    list: (organizationId: string, cursor?: string | null) =>
      request<DevicesPage>('GET /devices', inOrganization(organizationId), { query: { cursor } }),

    rename: (organizationId: string, deviceId: string, name: string) =>
      posts<DeviceAnswer>('rename')(organizationId, deviceId, { name }),

    revoke: (organizationId: string, deviceId: string) => posts<unknown>('revoke')(organizationId, deviceId, {}),

    controlSpawnPolicy: posts<DeviceAnswer>('control_spawn_policy'),
    controlDeliveryPolicy: posts<DeviceAnswer>('control_delivery_policy'),
    projectVisibility: posts<DeviceAnswer>('project_visibility'),

    controlMessages: (organizationId: string, deviceId: string, cursor: string | null, signal?: AbortSignal) =>
      request<ControlMessagesPage>(`GET ${base}/control_messages`, of(organizationId, deviceId), {
        query: { cursor },
        signal,
      }),

    userBrowserAccess: (organizationId: string, deviceId: string, access: unknown) =>
      posts<DeviceAnswer>('user_browser_access')(organizationId, deviceId, { access }),

    scheduledCheckIns: (organizationId: string, deviceId: string, enabled: boolean) =>
      request.done(`POST ${base}/scheduled_check_ins`, of(organizationId, deviceId), { body: { enabled } }),

    retryControl: (organizationId: string, deviceId: string) =>
      request.done(`POST ${base}/retry_control`, of(organizationId, deviceId), { body: {} }),

    grants: (organizationId: string, deviceId: string, cursor?: string | null) =>
      request<DeviceGrantsAnswer>(`GET ${base}/grants`, of(organizationId, deviceId), { query: { cursor } }),

    grant: posts<unknown>('grants'),

    reviseGrant: (organizationId: string, deviceId: string, grantId: string, body: JsonObject) =>
      request<unknown>(`POST ${base}/grants/{device_grant_id}/revise`, ofGrant(organizationId, deviceId, grantId), {
        body,
      }),

    revokeGrant: (organizationId: string, deviceId: string, grantId: string) =>
      request<unknown>(`POST ${base}/grants/{device_grant_id}/revoke`, ofGrant(organizationId, deviceId, grantId), {
        body: {},
      }),

    allAgentsAccess: (organizationId: string, deviceId: string, enabled: boolean) =>
      posts<unknown>('grants/all_agents')(organizationId, deviceId, { enabled }),
  }
}
