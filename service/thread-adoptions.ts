import { z } from 'zod'
import { pause } from '#shared/clock.ts'
import type { DeviceWork, WorkOutcome } from './device-work.ts'
import { type Api, json, orletPath, readBody, Refusal, text } from './http.ts'
import { agentOf, type Service } from './service.ts'
import { newId } from './workspace.ts'

interface Adoption {
  readonly id: string
  readonly action: 'threads.adopt'
  readonly provider: string
  readonly device_id: string
  readonly arguments: { readonly provider: string; readonly thread_id: string }
  state: 'queued' | 'claimed' | 'completed' | 'failed' | 'expired' | 'uncertain'
  references?: { readonly thread_id: string }
  result?: object
}

const claimMs = 40
const workMs = 300

/** An agent takes over a conversation that a coding agent has on a person's computer. */
export function addThreadAdoptionRoutes(api: Api, service: Service, deviceWork: DeviceWork): void {
  /** By agent and key: the same request is the same adoption. */
  const adoptions = new Map<string, Adoption>()
  const path = `${orletPath}/local_threads`

  function finish(adoption: Adoption, { state, error }: Pick<WorkOutcome, 'state' | 'error'>): void {
    const { action, arguments: asked } = adoption
    if (state === 'unknown') adoption.state = 'uncertain'
    else if (state === 'completed') {
      Object.assign(adoption, {
        state,
        references: { thread_id: asked.thread_id },
        result: { ok: true, action, data: null },
      })
    } else Object.assign(adoption, { state: 'failed', result: { ok: false, code: 'refused', error } })
  }

  /** A computer that is really connected does it itself; the others are played. */
  async function carryOut(adoption: Adoption, agentId: string): Promise<Pick<WorkOutcome, 'state' | 'error'>> {
    const { device_id: deviceId, action: command, arguments: parameters } = adoption
    if (!service.workspace.deviceKeys.has(deviceId)) {
      await pause(workMs)
      return { state: 'completed' }
    }
    const order = { deviceId, agentId, command, parameters }
    return deviceWork.order(order, (work) => ({ ...work, operation_id: adoption.id }))
  }

  async function work(adoption: Adoption, agentId: string): Promise<void> {
    const fault = service.faults.takeCommand(adoption.action)
    if (fault?.do === 'ignore') return
    await pause(claimMs)
    if (fault?.do === 'expire') {
      adoption.state = 'expired'
      return
    }
    adoption.state = 'claimed'
    if (fault?.do === 'wait') await pause(fault.ms ?? 5000)
    if (fault?.do === 'doubt') return finish(adoption, { state: 'unknown' })
    if (fault?.do === 'refuse') {
      return finish(adoption, { state: 'failed', error: fault.error ?? 'The coding agent refused this.' })
    }
    const failed = (error: Error) => ({ state: 'failed', error: error.message }) as const
    finish(adoption, await carryOut(adoption, agentId).catch(failed))
  }

  api.post(path, async (c) => {
    const { id: agentId } = agentOf(service, c)
    const body = await readBody(c, {
      device_id: text,
      key: text,
      provider: z.enum(['codex', 'claude']),
      thread_id: text,
    })
    const { device_id, provider, thread_id } = body
    const place = JSON.stringify([agentId, body.key])
    const known = adoptions.get(place)
    if (known) return json({ operation: known })
    const adoption: Adoption = {
      ...{ id: newId('device_control_operation'), action: 'threads.adopt', provider, device_id },
      ...{ arguments: { provider, thread_id }, state: 'queued' },
    }
    adoptions.set(place, adoption)
    void work(adoption, agentId)
    return json({ operation: adoption })
  })

  api.get(`${path}/operations/:operation`, (c) => {
    const { id: agentId } = agentOf(service, c)
    const isOwn = ([place]: [string, Adoption]) => (JSON.parse(place) as string[])[0] === agentId
    const found = [...adoptions].filter(isOwn).find(([, { id }]) => id === c.req.param('operation'))
    if (!found) throw new Refusal(404, 'The command does not exist.')
    return json({ operation: found[1] })
  })
}
