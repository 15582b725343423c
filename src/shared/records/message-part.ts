import { isAnyText, isBoundedList, isIdText, isObject, isOneOf, isText, isWebUrl, type JsonObject } from '../checks.ts'
import type { CardKind, DataCardSpec } from './cards/index.ts'
import { type InteractionKind, interactionKinds } from './interaction-kinds.ts'
import { fitsJsonSize, fitsJsonSizeWithoutIcon } from './json-size.ts'
import { normalizeToolThread, type ToolThread } from './thread-link.ts'

export interface ModelChangePart {
  id: string
  type: 'model_change'
  from_model: string
  to_model: string
}

const compactionStatuses = ['running', 'completed', 'failed', 'skipped'] as const

export interface CompactionPart {
  id: string
  type: 'compaction'
  status: (typeof compactionStatuses)[number]
}

export interface TextPart {
  id: string
  type: 'text'
  text: string
}

export interface WebSourcePart {
  id: string
  type: 'web_source'
  url: string
  title?: string
  excerpt?: string
  preview_url?: string
}

const toolStatuses = ['running', 'completed', 'failed', 'unknown'] as const

export interface ToolActivityPart {
  id: string
  type: 'tool_activity'
  tool_call_id: string
  label: string
  status: (typeof toolStatuses)[number]
  detail?: string
  /** Only on a failed call. */
  error?: string
  resource_warnings?: string[]
  parent_tool_call_id?: string
  app?: string
  app_name?: string
  thread?: ToolThread
}

export interface InteractionPart {
  id: string
  type: 'interaction'
  request_id: string
  kind: InteractionKind
  schema_version: 1
  summary: string
}

export interface WorkflowRunPart {
  id: string
  type: 'workflow_run'
  run_id: string
  summary: string
  /** The run as the service sent it; only its id is checked here. */
  run?: JsonObject & { id: string }
}

export interface WorkflowProposalPart {
  id: string
  type: 'workflow_proposal'
  proposal_id: string
  summary: string
  tool_call_id?: string
}

export interface CardPart {
  id: string
  type: 'card'
  kind: CardKind
  schema_version: 1
  spec: DataCardSpec
  summary: string
  source_icon_url?: string
}

export type MessagePart =
  | ModelChangePart
  | CompactionPart
  | TextPart
  | WebSourcePart
  | ToolActivityPart
  | InteractionPart
  | WorkflowRunPart
  | WorkflowProposalPart
  | CardPart

type PartType = MessagePart['type']
type PartMembers<Type extends PartType> = Omit<Extract<MessagePart, { type: Type }>, 'id' | 'type'>

const maxPartBytes = 16_384
const maxIconUrlLength = 8192

const isWarning = (value: unknown): value is string => isAnyText(value, 300)

/** Handed in: the full check of cards, `validateCardSpec`, is too large for the first frame, which has none but old ones. */
export type ReadCardSpec = (kind: unknown, spec: unknown) => DataCardSpec | null

const partReaders: {
  [Type in PartType]: (part: JsonObject, readCardSpec: ReadCardSpec) => PartMembers<Type> | null
} = {
  model_change({ from_model, to_model }) {
    if (!isIdText(from_model) || !isIdText(to_model) || from_model === to_model) return null
    return { from_model, to_model }
  },

  compaction({ status }) {
    return isOneOf(compactionStatuses, status) ? { status } : null
  },

  text({ text }) {
    return typeof text === 'string' ? { text } : null
  },

  web_source({ url, title, excerpt, preview_url }) {
    if (!isWebUrl(url)) return null
    if (title !== undefined && !isAnyText(title, 300)) return null
    if (excerpt !== undefined && !isAnyText(excerpt, 500)) return null
    return {
      url,
      ...(title && { title }),
      ...(excerpt && { excerpt }),
      ...(isWebUrl(preview_url, maxIconUrlLength) && { preview_url }),
    }
  },

  tool_activity(part) {
    const { tool_call_id, label, status, detail, error, resource_warnings, parent_tool_call_id, app, app_name } = part
    if (!isIdText(tool_call_id) || typeof label !== 'string' || !isOneOf(toolStatuses, status)) return null
    if (detail !== undefined && !isAnyText(detail, 200)) return null
    if (error !== undefined && !isAnyText(error, 200)) return null
    if (resource_warnings !== undefined && !isBoundedList(resource_warnings, 4, isWarning)) return null
    if (parent_tool_call_id !== undefined && !isIdText(parent_tool_call_id)) return null
    return {
      tool_call_id,
      label,
      status,
      ...(detail && { detail }),
      ...(error && status === 'failed' && { error }),
      ...(resource_warnings && { resource_warnings }),
      ...(parent_tool_call_id && { parent_tool_call_id }),
      ...(typeof app === 'string' && /^[A-Za-z0-9_]{1,100}$/.test(app) && { app }),
      ...(isText(app_name, 100) && { app_name }),
      ...normalizeToolThread(part.thread),
    }
  },

  interaction({ request_id, kind, schema_version, summary }) {
    if (!isIdText(request_id) || !isOneOf(interactionKinds, kind)) return null
    if (schema_version !== 1 || !isAnyText(summary, 2000)) return null
    return { request_id, kind, schema_version, summary }
  },

  workflow_run({ run_id, summary, run }) {
    if (!isIdText(run_id) || !isAnyText(summary, 2000)) return null
    return { run_id, summary, ...(isObject(run) && run.id === run_id && { run: run as JsonObject & { id: string } }) }
  },

  workflow_proposal({ proposal_id, summary, tool_call_id }) {
    if (typeof proposal_id !== 'string' || !/^wp_[A-Za-z0-9_-]{22}$/.test(proposal_id)) return null
    if (!isAnyText(summary, 2000)) return null
    return { proposal_id, summary, ...(isIdText(tool_call_id) && { tool_call_id }) }
  },

  card({ kind, schema_version, spec, summary, source_icon_url }, readCardSpec) {
    if (schema_version !== 1 || !isText(summary, 2000)) return null
    const validSpec = readCardSpec(kind, spec)
    if (!validSpec) return null
    return {
      kind: validSpec.kind,
      schema_version,
      spec: validSpec,
      summary,
      ...(isWebUrl(source_icon_url, maxIconUrlLength) && { source_icon_url }),
    }
  },
}

/** A run that is too long for its message can be read by its id, so its part stays. */
function withoutRun({ run, ...part }: JsonObject): JsonObject | null {
  return part.type === 'workflow_run' && run !== undefined && fitsJsonSize(part, maxPartBytes) ? part : null
}

function isPartType(type: unknown): type is PartType {
  return typeof type === 'string' && Object.hasOwn(partReaders, type)
}

export function normalizeMessagePart(value: unknown, readCardSpec: ReadCardSpec): MessagePart | null {
  if (!isObject(value)) return null
  const { id, type } = value
  if (!isIdText(id) || !isPartType(type)) return null
  const part = fitsJsonSizeWithoutIcon(value, maxPartBytes) ? value : withoutRun(value)
  const members = part && partReaders[type](part, readCardSpec)
  return members && ({ id, type, ...members } as MessagePart)
}
