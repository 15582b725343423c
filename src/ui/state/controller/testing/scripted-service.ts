import type { BridgedRequest, ConversationSubscription, SessionSnapshot, StreamFrame } from '#bridge/records.ts'
import type { ConversationMessage } from '#shared/records/message.ts'
import type { AgentSummary } from '../../api/records.ts'
import type { Row } from '../../cache/rows.ts'
import type { CachePersistence } from '../../cache/types.ts'
import type { WorkspaceBridge } from '../state.ts'
import type { WorkspaceController, WorkspaceControllerOptions } from '../types.ts'
import { createWorkspaceController } from '../workspace-controller.ts'

type Answer = { readonly status: number; readonly body?: unknown }

/** What happens to a request instead of, or before, its usual answer. */
export type Script = (request: BridgedRequest, answer: () => Answer) => Answer | Promise<Answer> | undefined

export const lineCut = (): never => {
  throw Object.assign(new Error('fetch failed'), { kind: 'network' })
}

let lastTime = Date.now() - 60_000

export const message = (id: string, role: 'user' | 'assistant', text: string, runId?: string): ConversationMessage => ({
  id,
  role,
  text,
  created_at: new Date((lastTime = Math.max(lastTime + 1, Date.now() - 60_000))).toISOString(),
  ...(runId && { run_id: runId }),
})

const pageSize = 3

/** A small service in memory behind the page's bridge, with cache files that outlive the page. */
export function createScriptedService(agentIds: readonly string[] = ['agent_a', 'agent_b']) {
  const agents = new Map(agentIds.map((id): [string, AgentSummary] => [id, { id, name: id, status: 'active' }]))
  const conversations = new Map(agentIds.map((id) => [id, [message(`${id}_1`, 'assistant', `Hello from ${id}`)]]))
  const accepted = new Map<string, string>()
  const files = new Map<string, Map<string, Row>>()
  const requests: string[] = []
  const sent: object[] = []
  const streams = new Map<string, ConversationSubscription>()
  const sessionListeners = new Set<(session: SessionSnapshot) => void>()
  const streamListeners = new Set<(frame: StreamFrame) => void>()
  let session: SessionSnapshot = {
    state: 'signed_in',
    userId: 'user_1',
    organizationId: 'org_1',
    navigationGeneration: 1,
  }
  let script: Script | null = null
  let isDiskFull = false
  const useDisk = (): void => {
    if (isDiskFull) throw new Error('The disk is full.')
  }

  function record(agentId: string, cursor?: string | null): object {
    const all = conversations.get(agentId)!
    const end = cursor ? Number(cursor) : all.length
    const start = Math.max(0, end - pageSize)
    return {
      conversation_id: 'main',
      messages: all.slice(start, end),
      older_cursor: start > 0 ? String(start) : null,
      can_send: true,
      can_queue_input: true,
      has_active_run: false,
    }
  }

  function emit(agentId: string, type: string, data: object): void {
    for (const { id, agentId: followed } of [...streams.values()]) {
      if (followed !== agentId) continue
      const frame = { id, type, data: JSON.stringify({ conversation_id: 'main', ...data }) }
      for (const listener of streamListeners) listener(frame)
    }
  }

  function acceptInput(agentId: string, key: string, text: string): Answer {
    const runId = accepted.get(key) ?? `run_${accepted.size + 1}`
    if (!accepted.has(key)) {
      accepted.set(key, runId)
      conversations.get(agentId)!.push(message(`input_${runId}`, 'user', text, runId))
      emit(agentId, 'snapshot', record(agentId))
    }
    return receipt(runId)
  }
  const receipt = (runId: string): Answer => ({
    status: 200,
    body: { conversation_id: 'main', status: 'completed', run_id: runId, delivery_status: 'delivered' },
  })

  function answer({ method, path, body, headers }: BridgedRequest): Answer {
    const url = new URL(path, 'https://service')
    const parts = url.pathname.split('/').slice(5)
    const [area, id = '', ...rest] = parts
    const route = `${method} ${id === 'page' ? parts.join('/') : rest.join('/')}`
    const key = headers?.['Idempotency-Key'] ?? ''
    if (url.pathname === '/api/v1/me') return { status: 200, body: { id: 'user_1', organizations: [] } }
    if (area !== 'agents') return { status: 404 }
    if (route === 'GET agents/page/roster') return { status: 200, body: { agents: [...agents.values()] } }
    if (route === 'POST agents/page/activity') return { status: 200, body: { agents: {} } }
    if (route === 'GET agents/page') {
      const selected = agents.get(url.searchParams.get('agent') ?? [...agents.keys()][0] ?? '')
      return selected ? { status: 200, body: { selected_agent: selected, agents: [] } } : { status: 404 }
    }
    if (!agents.has(id)) return { status: 404 }
    switch (route) {
      case 'GET orlet':
        return { status: 200, body: record(id, url.searchParams.get('cursor')) }
      case 'POST orlet/inputs':
        return acceptInput(id, key, (JSON.parse(body!) as { text: string }).text)
      case 'GET orlet/input_delivery':
        return accepted.has(key) ? receipt(accepted.get(key)!) : { status: 404 }
      case 'DELETE ':
        agents.delete(id)
        return { status: 204 }
      default:
        return { status: 200, body: {} }
    }
  }

  const bridge: WorkspaceBridge = {
    status: async () => session,
    onSession(listener) {
      sessionListeners.add(listener)
      return () => void sessionListeners.delete(listener)
    },
    async request(request) {
      requests.push(`${request.method} ${request.path}`)
      const usual = () => answer(request)
      const { status, body } = (await script?.(request, usual)) ?? usual()
      const text = body === undefined ? '' : JSON.stringify(body)
      return { status, headers: {}, body: new TextEncoder().encode(text) }
    },
    startStream: async (subscription) => void streams.set(subscription.id, subscription),
    stopStream: async (id) => void streams.delete(id),
    onStream(listener) {
      streamListeners.add(listener)
      return () => void streamListeners.delete(listener)
    },
    navigation: async () => null,
    onNavigation: () => () => undefined,
    acknowledgeNavigation: async () => undefined,
    notifyAgent: async (notification) => sent.push(notification) > 0,
    clearNotifications: async () => undefined,
    signIn: async () => undefined,
    signOut: async () => undefined,
  }

  const persistence = (scope: string): CachePersistence => {
    const rowsOf = (collection: string) => files.getOrInsertComputed(`${scope} ${collection}`, () => new Map())
    return {
      async load(collection, _version, _mode, ids) {
        useDisk()
        return structuredClone([...rowsOf(collection).values()].filter(({ id }) => !ids || ids.includes(id)))
      },
      async write(collection, _version, { put = [], remove = [], replace = false }) {
        useDisk()
        const rows = rowsOf(collection)
        if (replace) rows.clear()
        for (const row of put) rows.set(row.id, structuredClone(row))
        for (const id of remove) rows.delete(id)
      },
    }
  }

  return {
    bridge,
    agents,
    conversations,
    persistence,
    /** The paths asked for, with their methods. */
    requests,
    /** The notifications that were shown. */
    sent,
    /** The rows on disk. */
    files,
    stored: (collection: string, scope = '["user_1","org_1"]') => [
      ...(files.get(`${scope} ${collection}`)?.values() ?? []),
    ],
    play(next: Script | null): void {
      script = next
    },
    /** While the disk is full, nothing can be read from the cache or written to it. */
    fillDisk(isFull: boolean): void {
      isDiskFull = isFull
    },
    emit,
    record,
    signIn(organizationId: string | null): void {
      const navigationGeneration = session.navigationGeneration + 1
      session = organizationId
        ? { state: 'signed_in', userId: 'user_1', organizationId, navigationGeneration }
        : { state: 'signed_out', navigationGeneration }
      for (const listener of sessionListeners) listener(session)
    },
    /** A page as it is after a reload, before it starts. */
    createPage(options: WorkspaceControllerOptions = {}): WorkspaceController {
      const deliveryRuntime = {
        now: Date.now,
        random: () => 1,
        after(_: number, callback: () => void) {
          const timer = setTimeout(callback)
          return () => clearTimeout(timer)
        },
      }
      return createWorkspaceController(bridge, { persistence, deliveryRuntime, ...options })
    },
  }
}
