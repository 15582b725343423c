import { validateCardSpec } from '#shared/records/cards/index.ts'
import { normalizeMessage } from '#shared/records/message.ts'
import {
  type Agent,
  type Conversation,
  createConversation,
  type Message,
  type MessagePart,
  type Run,
} from '../workspace.ts'
import { defaultModel } from './models.ts'
import { defaultLibrary, defaultRoutines, defaultSkills } from './panels.ts'

/** Refuses what the application would not show whole, so that a wrong example is found at once. */
export function checkedMessage(message: Message): Message {
  const kept = normalizeMessage(message, validateCardSpec)
  if (message.parts && kept.parts?.length !== message.parts.length)
    throw new Error(`The parts of ${message.id} are invalid: ${JSON.stringify(message.parts)}`)
  if ((message.images?.length ?? 0) !== (kept.images?.length ?? 0))
    throw new Error(`The images of ${message.id} are invalid`)
  return message
}

export type NewPart = { type: string; [member: string]: unknown }

export interface Line {
  readonly by?: 'user' | 'assistant' | 'system'
  readonly text?: string
  readonly parts?: readonly NewPart[]
  readonly images?: readonly { filename: string; type: string; bytes: Uint8Array }[]
  readonly files?: readonly string[]
  /** Minutes since the line before. */
  readonly after?: number
}

export const ada = { id: 'usr_ada', name: 'Ada Holm', avatar_url: null }

export const says = (text: string, more: Omit<Line, 'by' | 'text'> = {}): Line => ({ by: 'assistant', text, ...more })
export const asks = (text: string, more: Omit<Line, 'by' | 'text'> = {}): Line => ({ by: 'user', text, ...more })

type ToolMore = { detail?: string; status?: string; error?: string; app?: string; app_name?: string }
export const tool = (label: string, more: ToolMore = {}): NewPart => ({
  type: 'tool_activity',
  label,
  status: 'completed',
  ...more,
})
export const did = (...parts: NewPart[]): Line => ({ by: 'assistant', parts, after: 0 })

export interface Pictures {
  set(messageId: string, images: readonly { type: string; bytes: Uint8Array }[]): void
}

interface ConversationOptions {
  readonly endedMinutesAgo: number
  readonly pictures: Pictures
  readonly parentId?: string
  /** The last run goes on until somebody writes. */
  readonly isRunning?: boolean
}

/** Turns lines into stored messages that end `endedMinutesAgo`, with one run for each question. */
export function writeConversation(
  agentId: string,
  id: string,
  title: string,
  lines: readonly Line[],
  { endedMinutesAgo, pictures, parentId, isRunning }: ConversationOptions,
): Conversation {
  const conversation = createConversation(id, title, parentId ?? null)
  const minutes = lines.reduce((sum, { after = 2 }) => sum + after, 0)
  let at = Date.now() - (endedMinutesAgo + minutes) * 60_000
  let run: Run | null = null
  for (const [index, line] of lines.entries()) {
    at += (line.after ?? 2) * 60_000
    const by = line.by ?? 'assistant'
    const messageId = `msg_${agentId.slice('agent_'.length)}_${id}_${index + 1}`
    if (by === 'user' || !run) {
      run = { run_id: `run_${messageId.slice('msg_'.length)}`, status: 'completed', text: '' }
      conversation.runs.set(run.run_id, run)
    }
    if (by === 'assistant' && line.text) run.text = line.text
    const parts = line.parts?.map((part, number): MessagePart => {
      const partId = `${messageId}_${number + 1}`
      return { id: partId, ...(part.type === 'tool_activity' && { tool_call_id: partId }), ...part }
    })
    if (line.images) pictures.set(messageId, line.images)
    conversation.messages.push(
      checkedMessage({
        id: messageId,
        role: by,
        text: line.text ?? '',
        created_at: new Date(at).toISOString(),
        run_id: run.run_id,
        ...(by === 'user' && { sender: ada }),
        ...(parts && { schema_version: 1, parts }),
        ...(line.images && {
          images: line.images.map(({ filename, type }, number) => ({ index: number, filename, mime_type: type })),
        }),
        ...(line.files && { files: line.files.map((filename) => ({ filename })) }),
      }),
    )
  }
  conversation.updatedAt = new Date(at).toISOString()
  if (isRunning && run) {
    run.status = 'running'
    conversation.active = run
  }
  return conversation
}

export type AgentSketch = Pick<Agent, 'name' | 'role' | 'preview'> & {
  readonly avatar: { shape?: string; palette?: string; topping?: string; seed?: string }
} & Partial<Omit<Agent, 'avatar'>>

export function createAgent({ name, avatar, ...sketch }: AgentSketch): Agent {
  const slug = name
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, '-')
    .replace(/^-|-$/g, '')
  const main = sketch.conversations?.get('main')
  const lastReply = main?.messages.findLast(({ role }) => role === 'assistant')
  return {
    id: `agent_${slug.replaceAll('-', '_')}`,
    name,
    slug,
    persona: { colour: avatar.palette ?? 'tangerine', character: avatar.shape ?? 'ball' },
    avatar,
    status: 'active',
    visibility: 'organization',
    canManage: true,
    gateway: 'ready',
    setupError: null,
    attention: null,
    unread: false,
    revoked: false,
    lastReplyAt: lastReply?.created_at ?? null,
    updatedAt: main?.updatedAt ?? new Date(Date.now() - 86_400_000).toISOString(),
    sharingVersion: 1,
    model: defaultModel,
    instructions: sketch.role,
    settingsVersion: 1,
    skills: defaultSkills(),
    skillsVersion: 1,
    routines: defaultRoutines(slug),
    library: defaultLibrary(slug),
    pullRequests: [],
    repositoriesVersion: 1,
    workRepositories: [],
    connections: new Map(),
    conversations: new Map(),
    ...sketch,
  }
}
