import { setMaxListeners } from 'node:events'
import { z } from 'zod'
import { isObject } from '#shared/checks.ts'
import { parseJson } from '#shared/readers.ts'
import { invocationHash } from '#machine/device/binding.ts'
import { isSignedBy } from './device-pairing.ts'
import { type Api, type Call, checked, json, readBody, Refusal, text } from './http.ts'
import type { Service } from './service.ts'
import { type Device, newId, type Organization } from './workspace.ts'

/** What an agent wants to have run on a computer. */
export interface CommandOrder {
  readonly deviceId: string
  readonly agentId: string
  readonly command: string
  readonly parameters: object
}

interface Work {
  readonly operation_id: string
  readonly invocation: { id: string; nodeId: string; command: string; paramsJSON: string }
  readonly admission: Record<string, unknown>
  readonly principal_name: string
  readonly agent_name: string
}

export interface WorkOutcome {
  readonly operation_id: string
  readonly state: 'completed' | 'failed' | 'cancelled' | 'unknown'
  readonly result?: Record<string, unknown> | undefined
  readonly error?: string | undefined
}

export interface DeviceWork {
  /** Only from within this process: whoever could order over the network would rule somebody's computer. */
  order(order: CommandOrder, change?: (work: Work) => Work): Promise<WorkOutcome>
}

interface OpenWork {
  readonly deviceId: string
  readonly work: Work
  finish(outcome: WorkOutcome): void
}

const holdMs = 20_000
/** For access that was taken back meanwhile. */
const lookAgainMs = 500
const clockToleranceMs = 5 * 60_000
/** A computer that has asked for no more work for so long is gone. */
const goneMs = 3_000

const question = z.object({ held: z.array(text), wait: z.boolean() })
const outcome = z.object({
  operation_id: text,
  state: z.enum(['completed', 'failed', 'cancelled', 'unknown']),
  result: z.record(text, z.unknown()).optional(),
  error: text.optional(),
})

/** What an agent must have been granted for it. */
function capabilityOf(command: string): 'computer' | 'harnesses' | 'processes' {
  if (command === 'embedded.quillmar.computer.run.v1') return 'computer'
  return command.startsWith('embedded.') ? 'harnesses' : 'processes'
}

/** Brings agents' commands to the device services, which ask for them and sign what they say. */
export function addDeviceWorkRoutes(api: Api, service: Service): DeviceWork {
  const open = new Set<OpenWork>()
  /** Also what has been reported: a turn of Codex goes on. */
  const all = new Map<string, Work>()
  const usedNonces = new Map<string, number>()
  const absences = new Map<string, NodeJS.Timeout>()
  const arrivals = new EventTarget()
  setMaxListeners(0, arrivals)

  const findDevice = (id: unknown): [Organization, Device] | null => {
    for (const organization of service.workspace.organizations) {
      const device = organization.devices.find((one) => one.id === id)
      if (device) return [organization, device]
    }
    return null
  }

  const isGranted = ({ admission }: Work) =>
    service.workspace.organizations.some(({ deviceGrants }) =>
      deviceGrants.some(({ id, revoked_at }) => id === admission.grant_id && !revoked_at),
    )

  function isUsed(nonce: string): boolean {
    const now = Date.now()
    for (const [old, time] of usedNonces) if (time < now - 2 * clockToleranceMs) usedNonces.delete(old)
    if (usedNonces.has(nonce)) return true
    usedNonces.set(nonce, now)
    return false
  }

  async function readSigned(c: Call): Promise<{ readonly device: Device; readonly body: unknown }> {
    const { payload, signature } = await readBody(c, { payload: text, signature: text })
    const named = parseJson(payload)
    const device = isObject(named) ? findDevice(named.device)?.[1] : null
    if (!isObject(named) || !device || device.revoked_at) throw new Refusal(404, 'The computer does not exist.')
    const isMeant =
      named.purpose === 'quillmar-device-work' &&
      named.path === c.req.path &&
      named.generation === device.pairing_generation &&
      typeof named.time === 'number' &&
      Math.abs(named.time - Date.now()) < clockToleranceMs &&
      typeof named.nonce === 'string' &&
      named.nonce.length >= 32
    const key = service.workspace.deviceKeys.get(device.id)
    if (!isMeant || !key || !isSignedBy(key, payload, signature) || isUsed(String(named.nonce))) {
      throw new Refusal(401, 'The signature is wrong.')
    }
    return { device, body: named.body }
  }

  function follow(device: Device, isAsking: boolean): void {
    clearTimeout(absences.get(device.id))
    absences.delete(device.id)
    if (isAsking) {
      Object.assign(device, { connection_status: 'connected', connection_checked_at: new Date().toISOString() })
      return
    }
    const leave = () => {
      if (!device.revoked_at) Object.assign(device, { connection_status: 'offline' })
    }
    absences.set(device.id, setTimeout(leave, goneMs).unref())
  }

  async function nextArrival(signal: AbortSignal): Promise<void> {
    await new Promise<void>((resolve) => {
      arrivals.addEventListener('work', () => resolve(), { once: true, signal })
      signal.addEventListener('abort', () => resolve(), { once: true })
    })
  }

  api.post('/device-work/next', async (c) => {
    const { device, body } = await readSigned(c)
    const { held, wait } = checked(question, body)
    const over = new AbortController()
    if (!wait) over.abort()
    const timer = setTimeout(() => over.abort(), holdMs).unref()
    c.env.outgoing?.once('close', () => over.abort())
    follow(device, true)
    const find = () =>
      [...open].find(({ deviceId, work }) => deviceId === device.id && !held.includes(work.operation_id))
    const withdrawn = () =>
      held.filter((id) => {
        const work = all.get(id)
        return work && !isGranted(work)
      })
    while (!find() && withdrawn().length === 0 && !device.revoked_at && !over.signal.aborted) {
      await nextArrival(AbortSignal.any([over.signal, AbortSignal.timeout(lookAgainMs)]))
    }
    clearTimeout(timer)
    if (device.revoked_at) throw new Refusal(404, 'The computer does not exist.')
    follow(device, false)
    return json({ work: find()?.work ?? null, withdrawn: withdrawn() })
  })

  api.post('/device-work/result', async (c) => {
    const { device, body } = await readSigned(c)
    const report = checked(outcome, body)
    const done = [...open].find(
      ({ deviceId, work }) => deviceId === device.id && work.operation_id === report.operation_id,
    )
    done?.finish(report)
    return json({})
  })

  function workFor({ deviceId, agentId, command, parameters }: CommandOrder): Work {
    const [organization, device] = findDevice(deviceId) ?? []
    const capability = capabilityOf(command)
    const grant = organization?.deviceGrants.find(
      (one) => one.deviceId === deviceId && one.agent_id === agentId && !one.revoked_at,
    )
    if (!organization || !device || device.revoked_at || !grant?.capabilities.includes(capability)) {
      throw new Error('The agent may not use this computer.')
    }
    const invocation = {
      id: newId('invocation'),
      nodeId: String(device.native_device_id),
      command,
      paramsJSON: JSON.stringify(parameters),
    }
    return {
      operation_id: newId('operation'),
      invocation,
      admission: {
        organization_id: organization.id,
        device_id: deviceId,
        native_device_id: device.native_device_id,
        pairing_generation: device.pairing_generation,
        environment: device.environment,
        channel: device.channel,
        capability,
        invocation_id: invocation.id,
        command,
        request_hash: invocationHash(invocation),
        principal_id: grant.principal_id,
        agent_id: agentId,
        grant_id: grant.id,
        grant_revision: grant.revision,
      },
      principal_name: service.workspace.users.find(({ id }) => id === grant.principal_id)?.name ?? '',
      agent_name: organization.agents.find(({ id }) => id === agentId)?.name ?? '',
    }
  }

  return {
    async order(order, change = (work) => work) {
      const work = change(workFor(order))
      const { promise, resolve } = Promise.withResolvers<WorkOutcome>()
      const entry: OpenWork = { deviceId: order.deviceId, work, finish: resolve }
      open.add(entry)
      all.set(work.operation_id, work)
      arrivals.dispatchEvent(new Event('work'))
      try {
        return await promise
      } finally {
        open.delete(entry)
      }
    },
  }
}
