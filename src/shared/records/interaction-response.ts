import { dequal } from 'dequal/lite'
import { isObject, type JsonObject } from '../checks.ts'
import { anyText, idText, matching, rebuiltBy, slug, text, z } from '../schema.ts'
import { recordsSelection } from './cards/records.ts'
import { changesSelection } from './changes.ts'
import { choiceSelection } from './choice.ts'
import { normalizeFormAnswer } from './form-answer.ts'
import type { FormValues } from './form-field.ts'
import type { InteractionKind } from './interaction-kinds.ts'
import { deepScanUrl } from './interaction-links.ts'
import { type InteractionRequest, ostrelProjectId } from './interaction-payload.ts'
import { normalizeRepositoryGrant, type RepositoryGrant } from './repository-grant.ts'
import { normalizeSkillResults, type SkillResult, skillNameList } from './skill-bundle.ts'

export interface InteractionAnswer {
  confirmed: boolean
  selected_skills?: string[]
  action?: string
  always_allow?: true
  choices?: string[]
  values?: FormValues
  items?: { id: string; values: FormValues }[]
}

const slackMessageResult = z.object({
  status: z.enum(['sent', 'failed', 'uncertain']),
  channel: z.string().optional(),
  ts: z.string().optional(),
  error: anyText(500).optional(),
})
const ostrelRunResult = z.object({
  project_id: ostrelProjectId,
  run_id: matching(/^verification_run_[a-zA-Z0-9]{1,100}$/),
})
const deepScanResult = z.object({
  project_id: ostrelProjectId,
  scan_id: matching(/^tavploration_[a-zA-Z0-9]{1,100}$/),
  url: z.string(),
})
const createdAgent = z.object({ created_agent_id: idText(), slug: slug(Infinity) })
const connectedWorkspace = z.object({ workspace_name: idText(1024) })

/** What came of a confirmed request, for the kinds that report it. */
export interface InteractionResults {
  connection_enable: { id: string; generation: number }
  connection_connect: { id: string; generation: number }
  repository_access: { repository: RepositoryGrant }
  agent_archive: { archived_agent_id: string }
  agent_create: z.infer<typeof createdAgent>
  skill_install: { skills: SkillResult[] }
  slack_connect: z.infer<typeof connectedWorkspace>
  slack_message: z.infer<typeof slackMessageResult>
  ostrel_run: z.infer<typeof ostrelRunResult>
  ostrel_deep_scan: z.infer<typeof deepScanResult>
  ostrel_project_access: { project_id: string }
}

export interface InteractionResponse<Kind extends InteractionKind = InteractionKind> {
  receipt_id: string
  actor_id: string
  actor_name?: string
  accepted_at: string
  answer: InteractionAnswer
  result?: Kind extends keyof InteractionResults ? InteractionResults[Kind] : never
}

const answerMembers: { [Kind in InteractionKind]?: readonly string[] } = {
  skill_install: ['selected_skills'],
  choice: ['choices'],
  records: ['choices', 'action'],
  changes: ['choices', 'action', 'always_allow'],
}
const allAnswerMembers = ['selected_skills', 'action', 'always_allow', 'choices', 'values', 'items']

function readAnswer(request: InteractionRequest, answer: JsonObject): InteractionAnswer | null {
  const { confirmed, choices, action } = answer
  if (typeof confirmed !== 'boolean') return null
  if (request.kind === 'form') return normalizeFormAnswer(answer, request.payload.form)
  const ownMembers = answerMembers[request.kind] ?? []
  if (allAnswerMembers.some((member) => Object.hasOwn(answer, member) && !ownMembers.includes(member))) return null

  switch (request.kind) {
    case 'skill_install': {
      const names = new Set(request.payload.skill_bundle.skills.map(({ name }) => name))
      const selected_skills = skillNameList(answer.selected_skills)
      if (!selected_skills?.every((name) => names.has(name))) return null
      return selected_skills.length > 0 === confirmed ? { confirmed, selected_skills } : null
    }
    case 'choice': {
      const values = choiceSelection(choices, request.payload.choice, confirmed)
      return values && { confirmed, choices: values }
    }
    case 'records': {
      const { records } = request.payload
      const chosenAction = records.actions.find(({ id }) => id === action) ?? null
      if (action !== undefined && !chosenAction) return null
      const ids = recordsSelection(choices, records, chosenAction, confirmed)
      return ids && { confirmed, choices: ids, ...(chosenAction && { action: chosenAction.id }) }
    }
    case 'changes': {
      const { changes } = request.payload
      const { always_allow } = answer
      if (action !== undefined && action !== changes.apply.id) return null
      if (always_allow !== undefined && (always_allow !== true || !confirmed)) return null
      const ids = changesSelection(choices, changes, action ?? null, confirmed)
      return ids && { confirmed, choices: ids, ...(action && { action }), ...(always_allow && { always_allow }) }
    }
    default:
      return { confirmed }
  }
}

type AnyResult = InteractionResults[keyof InteractionResults]

function readResult(request: InteractionRequest, answer: InteractionAnswer, result: unknown): AnyResult | null {
  if (!answer.confirmed || !isObject(result)) return null
  switch (request.kind) {
    case 'connection_enable':
    case 'connection_connect': {
      const { connection } = request.payload
      if (!connection || result.id !== connection.id || result.generation !== connection.generation) return null
      return { id: connection.id, generation: connection.generation }
    }
    case 'repository_access': {
      const repository = normalizeRepositoryGrant(result.repository)
      return repository && dequal(repository, normalizeRepositoryGrant(request.payload.repository))
        ? { repository }
        : null
    }
    case 'agent_archive': {
      const { id } = request.payload.agent
      return result.archived_agent_id === id ? { archived_agent_id: id } : null
    }
    case 'agent_create': {
      const created = rebuiltBy(createdAgent, result)
      const proposedSlug = request.payload.new_agent.slug
      return created && (proposedSlug === undefined || created.slug === proposedSlug) ? created : null
    }
    case 'skill_install': {
      const skills = normalizeSkillResults(result.skills, answer.selected_skills ?? [])
      return skills && { skills }
    }
    case 'slack_connect':
      return rebuiltBy(connectedWorkspace, result)
    case 'slack_message':
      return rebuiltBy(slackMessageResult, result)
    case 'ostrel_run':
      return rebuiltBy(ostrelRunResult, result)
    case 'ostrel_deep_scan': {
      const scan = rebuiltBy(deepScanResult, result)
      const url = scan && deepScanUrl(scan.url, scan.scan_id)
      return url ? { ...scan, url } : null
    }
    case 'ostrel_project_access': {
      const { id } = request.payload.ostrel_project
      return result.project_id === id ? { project_id: id } : null
    }
    default:
      return null
  }
}

const kindsWithRequiredResult: readonly InteractionKind[] = [
  'connection_enable',
  'repository_access',
  'agent_archive',
  'agent_create',
  'ostrel_run',
  'ostrel_deep_scan',
  'ostrel_project_access',
]

function needsResult({ kind, payload }: InteractionRequest): boolean {
  return kindsWithRequiredResult.includes(kind) || (kind === 'connection_connect' && 'connection' in payload)
}

const responseHead = z.object({
  receipt_id: z.string(),
  actor_id: z.string(),
  actor_name: text(255).optional(),
  accepted_at: z.string(),
})

/** The kept response, or null when it does not answer what was asked. */
export function normalizeResponse(request: InteractionRequest, response: JsonObject): InteractionResponse | null {
  const head = rebuiltBy(responseHead, response)
  const answer = isObject(response.answer) ? readAnswer(request, response.answer) : null
  if (!head || !answer) return null
  if (response.result === undefined) return answer.confirmed && needsResult(request) ? null : { ...head, answer }
  const result = readResult(request, answer, response.result)
  return result && { ...head, answer, result }
}
