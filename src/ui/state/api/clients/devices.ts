import type { JsonObject } from '#shared/checks.ts'
import { anything, recordOf } from '#shared/readers.ts'
import {
  type Device,
  device,
  type DeviceGrantsAnswer,
  deviceGrantsAnswer,
  devicesPage,
  heldControlMessagesPage,
} from '../device-records.ts'
import type { ApiRequest, OrganizationCall, PageCall } from '../request.ts'

export interface DeviceCall extends OrganizationCall {
  readonly deviceId: string
}

type Posted = DeviceCall & { readonly body: JsonObject }

const deviceAnswer = recordOf<{ readonly device: Device }>({ device }, {})

export function createDevicesApi(request: ApiRequest) {
  const base = '/devices/{deviceId}'
  const changes =
    (path: string) =>
    ({ body, ...call }: Posted) =>
      request(`POST ${base}/${path}`, call, deviceAnswer, { body })

  return {
    list: ({ cursor, ...call }: OrganizationCall & PageCall) =>
      request('GET /devices', call, devicesPage, { query: { cursor } }),

    rename: ({ name, ...call }: DeviceCall & { readonly name: string }) =>
      request(`POST ${base}/rename`, call, deviceAnswer, { body: { name } }),

    revoke: (call: DeviceCall) => request(`POST ${base}/revoke`, call, anything, { body: {} }),

    controlSpawnPolicy: changes('control_spawn_policy'),
    controlDeliveryPolicy: changes('control_delivery_policy'),
    projectVisibility: changes('project_visibility'),

    controlMessages: ({ cursor, ...call }: DeviceCall & PageCall) =>
      request(`GET ${base}/control_messages`, call, heldControlMessagesPage, { query: { cursor } }),

    userBrowserAccess: ({ access, ...call }: DeviceCall & { readonly access: unknown }) =>
      request(`POST ${base}/user_browser_access`, call, deviceAnswer, { body: { access } }),

    scheduledCheckIns: ({ enabled, ...call }: DeviceCall & { readonly enabled: boolean }) =>
      request.done(`POST ${base}/scheduled_check_ins`, call, { body: { enabled } }),

    retryControl: (call: DeviceCall) => request.done(`POST ${base}/retry_control`, call, { body: {} }),

    async grants({ cursor, ...call }: DeviceCall & PageCall): Promise<DeviceGrantsAnswer> {
      const page = deviceGrantsAnswer(await request(`GET ${base}/grants`, call, anything, { query: { cursor } }))
      if (!page) throw new Error('Incomplete device permission response')
      return page
    },

    grant: ({ body, ...call }: Posted) => request(`POST ${base}/grants`, call, anything, { body }),

    reviseGrant: ({ body, ...call }: Posted & { readonly grantId: string }) =>
      request(`POST ${base}/grants/{grantId}/revise`, call, anything, { body }),

    revokeGrant: (call: DeviceCall & { readonly grantId: string }) =>
      request(`POST ${base}/grants/{grantId}/revoke`, call, anything, { body: {} }),

    allAgentsAccess: ({ enabled, ...call }: DeviceCall & { readonly enabled: boolean }) =>
      request(`POST ${base}/grants/all_agents`, call, anything, { body: { enabled } }),
  }
}
