import { vi } from 'vitest'
import type { BridgedRequest } from '#bridge/records.ts'
import { changedCopy } from '#shared/records/changed-copy.ts'
import type { Row } from '#ui/state/cache/rows.ts'
import type { WorkspaceBridge } from '#ui/state/controller/state.ts'

const core: { bridge?: WorkspaceBridge } = {}
globalThis.quillmar = {
  request: (request: BridgedRequest) => core.bridge!.request(request),
  onSession: () => () => undefined,
} as unknown as typeof globalThis.quillmar

const { createRoot } = await import('react-dom/client')
const { createScriptedService, lineCut, message } = await import('#ui/state/controller/testing/scripted-service.ts')
const { WorkspaceEntry } = await import('../workspace-entry.tsx')

/** Every member that a screen reads, with a value of its kind. */
const fullAgent = {
  id: 'agent_a',
  name: 'agent_a',
  slug: 'a',
  status: 'active',
  runtime_version: 'v2',
  provisioning: { status: 'ready', error: null },
  preview: { text: 'Hello' },
  preview_received_at: '2026-03-01T09:30:00Z',
  visibility: 'private',
  has_unread_updates: true,
  attention: 'question',
  last_reply_at: '2026-03-01T09:30:00Z',
  updated_at: '2026-03-01T09:30:00Z',
  persona: { name: 'A' },
  avatar: { version: 2, seed: 'a', shape: 'ball', palette: '1', topping: 'none' },
  can_manage: true,
  can_delete: true,
  sharing_version: 1,
  can_queue_input: true,
}

const fullRecord = {
  conversation_id: 'main',
  messages: [
    {
      ...message('first', 'user', 'Read it'),
      sender: { id: 'user_2', name: 'Ines', avatar_url: null },
      images: [{ index: 0, filename: 'a.png', mime_type: 'image/png' }],
      files: [{ filename: 'a.txt' }],
    },
    {
      ...message('second', 'assistant', 'Done'),
      schema_version: 1,
      parts: [
        { id: 'p1', type: 'text', text: 'Done' },
        { id: 'p2', type: 'tool_activity', tool_call_id: 'c', label: 'Read file', status: 'completed', detail: 'a' },
      ],
    },
    message('last', 'assistant', 'Hello from agent_a'),
  ],
  pending_inputs: [{ id: 'held', role: 'user', text: 'Later', delivery: 'waiting' }],
  older_cursor: '3',
  can_send: true,
  can_queue_input: true,
  has_active_run: false,
  run: { run_id: 'run_1', status: 'completed', error: null },
  in_flight_run: null,
  active_run_ids: [],
  thread: { id: 'main', title: 'Main', execution: { kind: 'device', device_name: 'Laptop' } },
  device_activities: [],
  image_generations: [],
  pending_question: { id: 'q', questions: [{ id: 'a', question: 'Which?', options: [{ value: 'x', label: 'X' }] }] },
  stopped_runs: [{ id: 's', run: {}, occurred_at: '2026-03-01T09:30:00Z', message: 'Stopped' }],
  requester_membership_id: 'm',
  model: { provider: 'p', model: 'm', label: 'M', reasoning: null },
  default_model: { provider: 'p', model: 'm', label: 'M' },
  supports_browser_context: false,
}

export const fullAnswers: Readonly<Record<string, object>> = {
  '/api/v1/me': {
    id: 'user_1',
    name: 'Ada Holm',
    email: 'ada@tern.example',
    picture_url: null,
    enabled_features: [],
    organizations: [{ id: 'org_1', slug: 'tern' }],
  },
  '/agents/page/roster': {
    pinned_agent: null,
    agents: [fullAgent, { id: 'agent_b', name: 'agent_b', status: 'active' }],
    pagination: { next: null },
  },
  '/agents/page': {
    selected_agent: fullAgent,
    agents: [{ id: 'agent_b', name: 'agent_b', status: 'active' }],
    pagination: { next: null },
    creation_enabled: true,
    runtime_versions: ['v2'],
    model_choices: [],
  },
  '/agents/agent_a/orlet': fullRecord,
}

const routeOf = ({ method, path }: BridgedRequest): string | undefined => {
  const { pathname } = new URL(path, 'https://service.test')
  return method === 'GET' ? Object.keys(fullAnswers).find((route) => pathname.endsWith(route)) : undefined
}

/** The way to every member, through the first items of lists. */
function membersOf(value: unknown, path = ''): string[] {
  if (typeof value !== 'object' || value === null) return []
  const names = Array.isArray(value) ? Object.keys(value).slice(0, 1) : Object.keys(value)
  return names.flatMap((name) => {
    const member = path === '' ? name : `${path}.${name}`
    return [member, ...membersOf((value as Record<string, unknown>)[name], member)]
  })
}

const valueAt = (record: unknown, path: string): unknown =>
  path.split('.').reduce((held, name) => (held as Record<string, unknown>)[name], record)

/** Each member by itself, in turn missing, null and of another type: a start takes time, and all kinds come up. */
export function damagesOf<T>(record: T): (readonly [name: string, damaged: T])[] {
  return membersOf(record).map((path, index) => {
    const other = typeof valueAt(record, path) === 'string' ? { odd: 1 } : 'odd'
    const value = [undefined, null, other][index % 3]
    return [`${path} ${JSON.stringify(value)}`, changedCopy(record, path, value)]
  })
}

const pause = (ms: number) => new Promise((done) => setTimeout(done, ms))

type Files = ReadonlyMap<string, ReadonlyMap<string, Row>>

export interface Start {
  /** What was stored before. */
  files?: Files
  /** Gives the answer to a request that has a full one; without it, there is no network. */
  answer?: ((route: string) => object) | undefined
  /** What the stream brings as its snapshot. */
  snapshot?: object
}

/** Starts the workspace on the page, and gives what is missing of roster, conversation and draft. */
async function start({ files = new Map(), answer, snapshot }: Start, draft?: string) {
  const service = createScriptedService()
  for (const [name, rows] of files) service.files.set(name, new Map(structuredClone([...rows])))
  service.play((request, usual) => {
    if (!answer) return lineCut()
    const route = routeOf(request)
    return route === undefined ? usual() : { status: 200, body: answer(route) }
  })
  core.bridge = service.bridge
  const failures = vi.spyOn(console, 'error').mockReturnValue()
  const warnings = vi.spyOn(console, 'warn').mockReturnValue()
  const workspace = service.createPage()
  const container = document.body.appendChild(document.createElement('div'))
  // As in the window, nothing scrolls but its panes.
  container.style.cssText = 'position: fixed; inset: 0'
  const root = createRoot(container)
  root.render(<WorkspaceEntry workspace={workspace} />)
  await workspace.start()
  if (snapshot) service.emit('agent_a', 'snapshot', snapshot)
  if (draft) workspace.setText(draft)

  const missing = () => {
    const text = container.textContent
    const roster = container.querySelector('nav')?.textContent ?? ''
    return [
      ...['agent_a', 'agent_b'].filter((name) => !roster.includes(name)),
      ...['Hello from agent_a', 'Half a thought'].filter((part) => !text.includes(part)),
      ...failures.mock.calls.filter(([first]) => first === 'Quillmar view failed').map(([, error]) => String(error)),
    ]
  }
  // What is there must stay, and what is not yet there has its time to come.
  await pause(20)
  for (let tries = 0; tries < 50 && missing().length > 0; tries++) await pause(20)
  const result = missing()
  root.unmount()
  container.remove()
  await workspace.dispose()
  failures.mockRestore()
  warnings.mockRestore()
  return { missing: result, files: service.files as Files }
}

export const answerWhole = (route: string) => fullAnswers[route]!
export const kept = (await start({ answer: answerWhole }, 'Half a thought')).files

/** `excused`: what a start may lack, since nothing but the damaged member told it. */
export async function faultsOf(
  damages: Iterable<readonly [name: string, start: Start, excused?: readonly string[]]>,
): Promise<string[]> {
  const faults: string[] = []
  for (const [name, damaged, excused = []] of damages) {
    const missing = (await start(damaged)).missing.filter((part) => !excused.includes(part))
    if (missing.length > 0) faults.push(`${name}: ${missing.join(', ')}`)
  }
  return faults
}
