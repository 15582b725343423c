import { isApiStatus } from '#shared/api-error.ts'
import { listOf, nullOr, orFalse, recordOf } from '#shared/readers.ts'
import { mergeById } from '../api/merge-by-id.ts'
import { agentChoice, type Device, device, deviceGrant } from '../api/device-records.ts'
import type { CacheContext } from './context.ts'
import { readPages, whenRefused } from './pages.ts'
import { valueRow } from './row-readers.ts'
import { createServerRows, type ServerRows } from './server-collection.ts'
import type { DeviceGrantsPage, ValueRow } from './rows.ts'
import type { DeviceGrants, DeviceRegistry } from './types.ts'

const grantsPage = recordOf<DeviceGrantsPage>(
  {
    grants: listOf(deviceGrant),
    active_grants: listOf(deviceGrant),
    agent_choices: listOf(agentChoice),
    all_agents_access: orFalse,
  },
  {},
)

const noAccess = [403, 404]

type RegistryRow = ValueRow<readonly Device[] | null>

type PolicyName = 'control_delivery_policy' | 'control_spawn_policy' | 'project_visibility'

const versionOf = (device: Device | undefined, name: PolicyName): number => device?.[name]?.version ?? 0

/** A list that was read before a policy changed must not bring the old policy back. */
function withNewerPolicies(read: Device, stored: Device | undefined): Device {
  const kept = (['control_delivery_policy', 'control_spawn_policy'] as const).filter(
    (name) => versionOf(stored, name) > versionOf(read, name),
  )
  return kept.length === 0 ? read : { ...read, ...Object.fromEntries(kept.map((name) => [name, stored![name]])) }
}

function createSessionCall({ isDisposed }: CacheContext) {
  const check = () => {
    if (isDisposed()) throw new Error('Sign-in changed')
  }
  return async <T>(work: () => Promise<T>): Promise<T> => {
    check()
    return work().finally(check)
  }
}

export function createDeviceRegistry(context: CacheContext): DeviceRegistry {
  const { api, organizationId } = context
  const call = createSessionCall(context)

  const registry: ServerRows<RegistryRow> = createServerRows<RegistryRow>(context, {
    id: 'device-registry',
    queryKey: ['device-registry', organizationId],
    stored: { version: 4, read: valueRow(nullOr(listOf(device))) },
    refetchInterval: 30_000,
    async load() {
      const devices = await whenRefused(noAccess, null, async () => {
        const read = (cursor?: string) => api.devices.list({ organizationId, cursor })
        const { pages } = await readPages('Device', read, (page) => page.next_cursor)
        return mergeById(...pages.map((page) => page.devices))
      })
      const stored = new Map(registry.rows()[0]?.value?.map((device) => [device.id, device]))
      const value = devices?.map((device) => withNewerPolicies(device, stored.get(device.id))) ?? null
      return [{ id: 'registry', value }]
    },
  })

  const change = (deviceId: string, update: (device: Device) => Device) =>
    registry.write((rows) =>
      rows.map((row) => ({
        ...row,
        value: row.value?.map((device) => (device.id === deviceId ? update(device) : device)) ?? null,
      })),
    )

  const takePolicy = (answer: Device, name: PolicyName) => {
    if (!answer[name]) return
    change(answer.id, (device) =>
      versionOf(device, name) > versionOf(answer, name) ? device : { ...device, [name]: answer[name] },
    )
  }

  return {
    collection: registry.collection,

    async controlSpawnPolicy(deviceId, policy) {
      const { device } = await call(() =>
        api.devices.controlSpawnPolicy({ organizationId, deviceId, body: { ...policy } }),
      )
      if (!device.control_spawn_policy) throw new Error('The computer session settings are unavailable')
      takePolicy(device, 'control_spawn_policy')
    },

    async controlDeliveryPolicy(deviceId, policy) {
      const { device } = await call(() =>
        api.devices.controlDeliveryPolicy({ organizationId, deviceId, body: { ...policy } }),
      )
      if (!device.control_delivery_policy) throw new Error('The computer message settings are unavailable')
      takePolicy(device, 'control_delivery_policy')
    },

    async projectVisibility(deviceId, value) {
      const { device } = await call(() =>
        api.devices.projectVisibility({ organizationId, deviceId, body: { ...value } }),
      )
      takePolicy(device, 'project_visibility')
    },

    async userBrowserAccess(deviceId, access) {
      const { device } = await call(() => api.devices.userBrowserAccess({ organizationId, deviceId, access }))
      change(device.id, (stored) => ({
        ...stored,
        ...(device.user_browser_access !== undefined && { user_browser_access: device.user_browser_access }),
      }))
    },

    async rename(deviceId, name) {
      const { device } = await call(() => api.devices.rename({ organizationId, deviceId, name }))
      change(device.id, (stored) => ({ ...stored, ...(device.name !== undefined && { name: device.name }) }))
    },

    controlMessages: (deviceId, cursor, signal) =>
      call(() => api.devices.controlMessages({ organizationId, deviceId, cursor, signal })),

    async scheduledCheckIns(deviceId, enabled) {
      await call(() => api.devices.scheduledCheckIns({ organizationId, deviceId, enabled }))
      await registry.refetch()
    },

    async retryControl(deviceId) {
      await call(() => api.devices.retryControl({ organizationId, deviceId }))
      await registry.refetch()
    },

    async remove(deviceId) {
      await call(() => api.devices.revoke({ organizationId, deviceId }))
      await registry.refetch()
    },
  }
}

/** What the agents may do on one computer. */
export function createDeviceGrants(context: CacheContext, deviceId: string): DeviceGrants {
  const { api, organizationId } = context
  const call = createSessionCall(context)

  const grants = createServerRows<ValueRow<DeviceGrantsPage | null>>(context, {
    id: `device-grants:${deviceId}`,
    queryKey: ['device-grants', organizationId, deviceId],
    stored: { version: 3, read: valueRow(nullOr(grantsPage)) },
    refetchInterval: 30_000,
    async load() {
      const value = await whenRefused(noAccess, null, async () => {
        const read = (cursor?: string) => api.devices.grants({ organizationId, deviceId, cursor })
        const { pages, first } = await readPages('Grant', read, (page) => page.next_cursor)
        return {
          grants: mergeById(...pages.map((page) => page.grants)),
          active_grants: mergeById(...pages.map((page) => page.active_grants)),
          agent_choices: first.agent_choices,
          all_agents_access: first.all_agents_access === true,
        }
      })
      return [{ id: 'grants', value }]
    },
  })

  async function change(work: () => Promise<unknown>): Promise<void> {
    try {
      await call(work)
    } catch (error) {
      // Access to the computer may be gone, which the list then shows.
      if (noAccess.some((status) => isApiStatus(error, status))) await grants.refetch().catch(() => undefined)
      throw error
    }
    await grants.refetch()
  }

  return {
    collection: grants.collection,
    refresh: () => call(grants.refetch),
    save: (...given) =>
      change(async () => {
        for (const { existing, ...grant } of given) {
          if (existing) {
            const { id, revision } = existing
            const { capabilities } = grant
            await api.devices.reviseGrant({ organizationId, deviceId, grantId: id, body: { revision, capabilities } })
          } else await api.devices.grant({ organizationId, deviceId, body: grant })
        }
      }),
    setAllAgentsAccess: (enabled) => change(() => api.devices.allAgentsAccess({ organizationId, deviceId, enabled })),
    revoke: (grant) => change(() => api.devices.revokeGrant({ organizationId, deviceId, grantId: grant.id })),
  }
}
