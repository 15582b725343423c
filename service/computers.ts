import { cpus, freemem, totalmem } from 'node:os'
import { z } from 'zod'
import type { EgressPreferences } from './browser-egress.ts'
import { missingComputerPackages, type RunningComputer, startComputer } from './computer/start-computer.ts'
import { type Api, json, optionalText, orletPath, pageOf, readBody, readQuery, Refusal } from './http.ts'
import { agentOf, type Service } from './service.ts'
import type { Agent } from './workspace.ts'

interface Computer {
  state: 'not_started' | 'starting' | 'ready' | 'failed'
  program: RunningComputer | null
  /** Settles when the last start has come to something. */
  started: Promise<void>
}

/** An address serves for so long. */
const addressMs = 10 * 60_000
const maxSamples = 60

export interface Computers {
  /** Where the sockets of a running one are. */
  hostOf(agentId: string): string | undefined
  close(): Promise<void>
}

const minute = 60_000

/** What this machine is doing stands for what the agents' computers do. */
function createUsageMeter() {
  const read = () => {
    const times = cpus().map((cpu) => cpu.times)
    const idle = times.reduce((sum, { idle: ms }) => sum + ms, 0)
    return { idle, all: times.flatMap((one) => Object.values(one)).reduce((sum, ms) => sum + ms, 0) }
  }
  const samples: { cpu_percent: number | null; memory_used_mb: number }[] = []
  let last = read()
  return () => {
    const now = read()
    const all = now.all - last.all
    samples.push({
      cpu_percent: all > 0 ? Math.round(100 * (1 - (now.idle - last.idle) / all)) : null,
      memory_used_mb: Math.round((totalmem() - freemem()) / 2 ** 20),
    })
    last = now
    if (samples.length > maxSamples) samples.shift()
    return { samples }
  }
}

const processes = [
  { id: 'process_1', name: 'timetable-preview-0b54c2f1-7a2e-4c7e-9d0f-3f1f6a1f2b10', status: 'running' },
  { id: 'process_2', name: 'ramp-watch', status: 'waiting_for_input' },
  { id: 'process_3', name: 'nightly-import_5d9a1c33-2f64-4a31-8f0a-0f2f7f4f9e21', status: 'exited' },
]

/** The computers of the agents. Each is a real one, which starts when somebody asks for it. */
export function addComputerRoutes(api: Api, service: Service, egress: EgressPreferences): Computers {
  const computers = new Map<string, Computer>()
  const missing = missingComputerPackages()
  const readUsage = createUsageMeter()
  const computerOf = ({ id }: Agent) => {
    const known = computers.get(id) ?? { state: 'not_started', program: null, started: Promise.resolve() }
    computers.set(id, known)
    return known
  }

  const record = (agent: Agent) => {
    const { state } = computerOf(agent)
    const isReady = state === 'ready'
    const size = { memory_mb: 8192, cpu_count: 4, disk_mb: 40_960 }
    return {
      state,
      can_start: agent.canManage && missing.length === 0,
      can_control: agent.canManage,
      browser_egress: egress.of(agent.id),
      processes: isReady ? processes : [],
      ...(isReady && { usage: { ...readUsage(), memory_total_mb: Math.round(totalmem() / 2 ** 20) } }),
      fleet: {
        machines: [
          { id: `${agent.id}_machine`, kind: 'agent', name: agent.name, state: isReady ? 'running' : state, ...size },
          {
            id: `${agent.id}_thread`,
            kind: 'thread',
            name: 'Timetable for the summer season and the repairs of both ramps',
            state: 'standby',
            ...{ ...size, memory_mb: 4096 },
            threads: [{ id: 'thread_1', title: 'Timetable for the summer season' }],
          },
        ],
        unchecked_count: 0,
        unknown_count: 0,
        running_count: isReady ? 1 : 0,
        standby_count: 1,
        workspace_count: 1,
        minute_unit: 'orlet_2x',
        rate_is_partial: false,
        agent_minutes_per_hour: isReady ? 2.8 : 0,
        agent_minutes_this_period: 46,
        period_started_at: new Date(Date.now() - 14 * 24 * 60 * minute).toISOString(),
      },
    }
  }

  async function start(computer: Computer): Promise<void> {
    computer.state = 'starting'
    try {
      const program = await startComputer()
      Object.assign(computer, { program, state: 'ready' })
      void program.ended.then(() => Object.assign(computer, { program: null, state: 'not_started' }))
    } catch (error) {
      console.error(error)
      computer.state = 'failed'
    }
  }

  function connection(agent: Agent, path: string) {
    const { state, program } = computerOf(agent)
    if (!agent.canManage) throw new Refusal(403, 'Only people who can chat with this agent can control its computer.')
    if (state === 'starting') return { state: 'starting' }
    if (!program) throw new Refusal(409, 'The agent’s computer isn’t running.')
    return {
      state: 'ready',
      url: `ws://${program.host}${path}?agent=${agent.id}`,
      expires_at: new Date(Date.now() + addressMs).toISOString(),
      platform: 'linux',
    }
  }

  api.get(`${orletPath}/computer`, (c) => json(record(agentOf(service, c))))

  api.post(`${orletPath}/computer/start`, async (c) => {
    await readBody(c, {})
    const agent = agentOf(service, c)
    const computer = computerOf(agent)
    if (missing.length > 0) throw new Refusal(503, `This machine lacks ${missing.join(' and ')}.`)
    if (computer.state === 'not_started' || computer.state === 'failed') computer.started = start(computer)
    return json(record(agent))
  })

  api.get(`${orletPath}/computer/frame`, async (c) => {
    const { program } = computerOf(agentOf(service, c))
    if (!program) throw new Refusal(409, 'The agent’s computer isn’t running.')
    const picture = await fetch(`http://${program.host}/frame`)
    if (!picture.ok) throw new Refusal(503, 'The screen could not be read.')
    return new Response(await picture.arrayBuffer(), { headers: { 'Content-Type': 'image/jpeg' } })
  })

  api.post(`${orletPath}/computer/connect`, async (c) => {
    await readBody(c, {})
    return json(connection(agentOf(service, c), '/vnc'))
  })

  api.post(`${orletPath}/terminal/connect`, async (c) => {
    await readBody(c, {})
    const agent = agentOf(service, c)
    const computer = computerOf(agent)
    // Who wants a shell waits for the computer.
    if (computer.state === 'not_started' && agent.canManage && missing.length === 0) computer.started = start(computer)
    return json(connection(agent, '/terminal'))
  })

  /** Each agent has the same ones. */
  const workspaces = [
    { id: 'workspace_1', name: 'Timetable for the summer season', state: 'scheduled', reason: 'The thread is done' },
    { id: 'workspace_2', name: 'Repairs of both ramps', state: 'kept', reason: 'Kept by Ada Holm' },
  ].map((one) => ({
    ...one,
    cleanup_after: one.state === 'scheduled' ? new Date(Date.now() + 3 * 24 * 60 * minute).toISOString() : null,
    can_keep: one.state === 'scheduled',
    can_delete: true,
  }))

  api.get(`${orletPath}/workspaces`, (c) => {
    const { cursor } = readQuery(c, { cursor: optionalText })
    agentOf(service, c)
    const { items, next } = pageOf(workspaces, cursor, 50)
    const occupied = workspaces.filter(({ state }) => state !== 'deleted').length
    return json({ occupied, limit: 8, items, next_cursor: next })
  })

  api.post(`${orletPath}/workspaces/:workspace`, async (c) => {
    const { action } = await readBody(c, { action: z.enum(['keep', 'delete']) })
    agentOf(service, c)
    const workspace = workspaces.find(({ id }) => id === c.req.param('workspace'))
    if (!workspace) throw new Refusal(404, 'The workspace does not exist.')
    const state = action === 'keep' ? 'kept' : 'deleted'
    Object.assign(workspace, { state, reason: '', cleanup_after: null, can_keep: false, can_delete: action === 'keep' })
    return json(workspace)
  })

  return {
    hostOf: (agentId) => computers.get(agentId)?.program?.host,
    async close() {
      const ends = [...computers.values()].map(async (computer) => {
        await computer.started
        await computer.program?.close()
      })
      await Promise.all(ends)
    },
  }
}
