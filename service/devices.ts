import { z } from 'zod'
import {
  type Api,
  type Call,
  json,
  optionalText,
  organizationPath,
  pageOf,
  readBody,
  readQuery,
  Refusal,
  text,
} from './http.ts'
import { organizationOf, type Service, userOf } from './service.ts'
import { type Device, type DeviceGrant, newId } from './workspace.ts'

const devicePath = `${organizationPath}/devices/:device`
/** Small, so that everybody has to read on. */
const pageSize = 2
const codingConnectionStartsMs = 2000
const transport = 'https-control-v1'
const localEvents = [
  'device_local_enabled',
  'device_local_disabled',
  'device_background_enabled',
  'device_background_disabled',
] as const
const capabilities = z.array(z.enum(['files', 'processes', 'harnesses', 'browser', 'computer'])).min(1)

/** The organization's computers and what agents may do on them. */
export function addDeviceRoutes(api: Api, service: Service): void {
  const registrationOf = (c: Call): Device => {
    const device = organizationOf(service, c).devices.find(({ id }) => id === c.req.param('device'))
    if (!device) throw new Refusal(404, 'The computer does not exist.')
    return device
  }
  const deviceOf = (c: Call): Device => {
    const device = registrationOf(c)
    if (device.revoked_at) throw new Refusal(404, 'The computer does not exist.')
    return device
  }

  api.get(`${organizationPath}/devices`, (c) => {
    const { cursor, include_revoked: all } = readQuery(c, { cursor: optionalText, include_revoked: optionalText })
    // Only computers ask for those that were removed: to find themselves.
    if (all === 'true' && !service.lendsComputers) throw new Refusal(404, 'Computers cannot be connected here.')
    const devices = organizationOf(service, c).devices.filter(({ revoked_at }) => all === 'true' || !revoked_at)
    const { items, next } = pageOf(devices, cursor, pageSize)
    return json({ devices: items, next_cursor: next, execution_available: false })
  })

  api.get(devicePath, (c) => json({ device: registrationOf(c), execution_available: false }))

  const identityOf = ({ id, native_device_id, pairing_generation }: Device) => ({
    version: 2,
    transport,
    device_id: id,
    native_device_id,
    pairing_generation,
  })

  api.post(`${devicePath}/desktop_connection`, async (c) => {
    await readBody(c, { transport: z.literal(transport) })
    return json({ connection: identityOf(deviceOf(c)), execution_available: false })
  })

  api.post(`${devicePath}/process_surface`, async (c) => {
    await readBody(c, { transport: z.literal(transport) })
    const device = deviceOf(c)
    if (device.connection_status !== 'connected') throw new Refusal(503, 'The computer is not connected yet.')
    return json({ surface: { ...identityOf(device), commands: [] }, local_approval_required: true })
  })

  api.post(`${devicePath}/local_events`, async (c) => {
    await readBody(c, { event: z.enum(localEvents) })
    deviceOf(c)
    return json({ recorded: true })
  })

  const changes = <T extends z.ZodRawShape>(
    path: string,
    members: T,
    change: (device: Device, body: z.infer<z.ZodObject<T>>) => Partial<Device>,
  ) =>
    api.post(`${devicePath}/${path}`, async (c) => {
      const body = await readBody(c, members)
      const device = deviceOf(c)
      const changed = change(device, body)
      Object.assign(device, changed)
      return json({ device: { ...device, ...changed }, execution_available: false })
    })

  const next = (policy: { version: number }, expected: number) => {
    if (expected !== policy.version) throw new Refusal(409, 'This setting changed. Reload it and try again.')
    return policy.version + 1
  }

  changes('rename', { name: text.trim().min(1, 'Write a name.').max(255) }, (_, { name }) => ({ name }))
  changes('revoke', {}, () => ({ revoked_at: new Date().toISOString(), connection_status: 'revoked' }))
  changes('retry_control', {}, (device) => {
    setTimeout(
      () => Object.assign(device, { coding_connection: { status: 'ready', can_retry: false } }),
      codingConnectionStartsMs,
    ).unref()
    return { coding_connection: { status: 'provisioning', can_retry: false } }
  })
  changes('scheduled_check_ins', { enabled: z.boolean() }, (_, { enabled }) => ({ scheduled_check_ins: enabled }))
  changes('user_browser_access', { access: z.enum(['off', 'agent_tabs', 'all_tabs']) }, (_, { access }) => ({
    user_browser_access: access,
  }))
  changes(
    'control_delivery_policy',
    { restricted: z.boolean(), version: z.number() },
    (device, { restricted, version }) => ({
      control_delivery_policy: { restricted, version: next(device.control_delivery_policy, version) },
    }),
  )
  changes(
    'control_spawn_policy',
    {
      max_agents: z.number().int().min(0, 'Choose 0 to 32 sessions.').max(32, 'Choose 0 to 32 sessions.'),
      repositories: z.array(text).refine((names) => names.every((name) => /^[^/\s]+\/[^/\s]+$/.test(name)), {
        error: 'Write each repository as owner/name.',
      }),
      version: z.number(),
    },
    (device, { version, ...policy }) => {
      if (version !== device.control_spawn_policy.version) {
        const errors = { version: ['Somebody else changed these settings. Cancel to see them.'] }
        throw new Refusal(422, 'The settings changed.', { errors })
      }
      return { control_spawn_policy: { ...policy, version: version + 1 } }
    },
  )
  changes(
    'project_visibility',
    { mode: z.enum(['all', 'selected']), folders: z.array(text), version: z.number() },
    (device, { version, ...policy }) => ({
      project_visibility: { ...policy, version: next(device.project_visibility, version) },
    }),
  )

  const grantsOf = (c: Call) => {
    const { id } = deviceOf(c)
    return organizationOf(service, c).deviceGrants.filter(({ deviceId }) => deviceId === id)
  }

  api.get(`${devicePath}/grants`, (c) => {
    const { cursor } = readQuery(c, { cursor: optionalText })
    const organization = organizationOf(service, c)
    const user = userOf(service, c)
    const record = ({ deviceId: _deviceId, ...grant }: DeviceGrant) => ({
      ...grant,
      agent_name: organization.agents.find(({ id }) => id === grant.agent_id)?.name ?? null,
      principal_name: service.workspace.users.find(({ id }) => id === grant.principal_id)?.name ?? null,
      can_edit: grant.principal_id === user.id,
      can_revoke: true,
    })
    const grants = grantsOf(c).map(record)
    const ownGrantOf = (agentId: string) =>
      grants.findLast(({ agent_id, principal_id }) => agent_id === agentId && principal_id === user.id)
    const choices = organization.agents.flatMap(({ id, name }) => {
      const grant = ownGrantOf(id)
      if (grant && !grant.revoked_at) return []
      return { id, name, principal_id: user.id, ...(grant && { grant_to_revise: grant }) }
    })
    const { items, next: following } = pageOf(grants, cursor, pageSize)
    return json({
      grants: items,
      active_grants: items.filter(({ revoked_at }) => !revoked_at),
      agent_choices: choices,
      all_agents_access: organization.allAgentsAccess.has(deviceOf(c).id),
      next_cursor: following,
    })
  })

  api.post(`${devicePath}/grants`, async (c) => {
    const body = await readBody(c, { agent_id: text, principal_id: optionalText, capabilities })
    const device = deviceOf(c)
    organizationOf(service, c).deviceGrants.push({
      id: newId('device_grant'),
      deviceId: device.id,
      agent_id: body.agent_id,
      principal_id: body.principal_id ?? userOf(service, c).id,
      capabilities: body.capabilities,
      revision: 1,
      revoked_at: null,
    })
    return json({}, 201)
  })

  api.post(`${devicePath}/grants/all_agents`, async (c) => {
    const { enabled } = await readBody(c, { enabled: z.boolean() })
    const { allAgentsAccess } = organizationOf(service, c)
    if (enabled) allAgentsAccess.add(deviceOf(c).id)
    else allAgentsAccess.delete(deviceOf(c).id)
    return json({})
  })

  const grantOf = (c: Call): DeviceGrant => {
    const grant = grantsOf(c).find(({ id }) => id === c.req.param('grant'))
    if (!grant) throw new Refusal(404, 'The permission does not exist.')
    return grant
  }

  api.post(`${devicePath}/grants/:grant/revise`, async (c) => {
    const body = await readBody(c, { revision: z.number(), capabilities })
    const grant = grantOf(c)
    if (body.revision !== grant.revision) throw new Refusal(409, 'This permission changed. Reload it and try again.')
    grant.capabilities = body.capabilities
    grant.revoked_at = null
    grant.revision += 1
    return json({})
  })

  api.post(`${devicePath}/grants/:grant/revoke`, async (c) => {
    await readBody(c, {})
    grantOf(c).revoked_at = new Date().toISOString()
    return json({})
  })
}
