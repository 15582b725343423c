import { isWebUrl, type JsonObject } from '../checks.ts'
import { anyText, idText, matching, rebuiltBy, safeCount, text, z } from '../schema.ts'
import { type RecordsSpec, validateRecordsSpec } from './cards/records.ts'
import { type ChangesSpec, validateChangesSpec } from './changes.ts'
import { choicePayload, choiceSource } from './choice.ts'
import { type FormSpec, validateFormSpec } from './form-spec.ts'
import type { InteractionKind } from './interaction-kinds.ts'
import { slackInstallUrl } from './interaction-links.ts'
import { type NewAgent, validateNewAgent } from './new-agent.ts'
import { repositoryGrant } from './repository-grant.ts'
import { skillBundle } from './skill-bundle.ts'

export const ostrelProjectId = matching(/^project_[a-zA-Z0-9]{1,100}$/)

const connection = z.object({
  id: idText(),
  generation: safeCount,
  name: text(100),
  toolkit: text(),
  identity_label: idText(404).nullish(),
})

const allowedForAgent = z.strictObject({
  granted_by: idText(1024),
  granted_at: z.custom<string>((value) => typeof value === 'string' && !Number.isNaN(Date.parse(value))),
})

const head = { title: text(200), description: anyText(2000) }

/** The members that each kind of request has. One that stands here for another kind only is refused. */
const payloadSchemas = {
  confirmation: z.object(head),
  connection_enable: z.object({ ...head, connection }),
  connection_connect: z.object({
    ...head,
    provider: z.object({ toolkit: matching(/^[a-z0-9_]{1,100}$/), name: text(100), organization: idText(1024) }),
    setup: z.object({
      phase: z.enum(['not_started', 'authorizing', 'consent_required', 'connected', 'retry_required']),
    }),
    connection: connection.optional(),
  }),
  repository_access: z.object({
    ...head,
    repository: repositoryGrant.extend({ name: idText(4096) }),
    expected_version: safeCount,
  }),
  agent_archive: z.object({
    ...head,
    agent: z.object({ id: idText(), name: idText(1020), slug: idText() }),
    expected_version: safeCount,
  }),
  agent_create: z.object({ ...head, new_agent: z.custom<NewAgent>((value) => validateNewAgent(value) !== null) }),
  skill_install: z.object({
    ...head,
    skill_bundle: skillBundle,
    shared_by: z.object({ id: idText(), name: idText(1020), slug: idText(100) }).optional(),
  }),
  slack_connect: z.object({
    ...head,
    slack: z.object({
      connect_url: z.custom<string>((value) => slackInstallUrl(value) !== null).transform((url) => new URL(url).href),
      organization: idText(1024),
      workspace_name: idText(1024).nullable(),
      account_connected: z.boolean(),
    }),
  }),
  slack_message: z.object({
    ...head,
    slack_message: z.object({
      channel: idText(81),
      channel_name: idText(80).optional(),
      thread_ts: matching(/^\d+\.\d+$/).optional(),
      show_sent_using: z.boolean(),
    }),
  }),
  ostrel_run: z.object({
    ...head,
    ostrel_target: z.object({
      project_name: idText(800),
      environment_name: idText(400),
      scenario_count: safeCount,
      scenario_names: z.array(anyText(200)).max(10),
    }),
  }),
  ostrel_deep_scan: z.object({
    ...head,
    ostrel_deep_scan: z.object({
      project_name: idText(800),
      environment_name: idText(400),
      account_name: idText(800).nullable(),
    }),
  }),
  ostrel_project_access: z.object({ ...head, ostrel_project: z.object({ id: ostrelProjectId, name: idText(800) }) }),
  choice: z.object({ ...head, choice: choicePayload, source: choiceSource.optional() }),
  records: z.object({
    ...head,
    records: z.custom<RecordsSpec & Required<Pick<RecordsSpec, 'actions'>>>(
      (value) => validateRecordsSpec(value)?.actions !== undefined,
    ),
  }),
  changes: z.object({
    ...head,
    changes: z.custom<ChangesSpec>((value) => validateChangesSpec(value) !== null),
    allowed_for_agent: allowedForAgent.optional(),
  }),
  form: z.object({ ...head, form: z.custom<FormSpec>((value) => validateFormSpec(value) !== null) }),
} satisfies Record<InteractionKind, z.ZodObject>

/** The address of the icon of the tool that the request is about. */
interface WithIcon {
  source_icon_url?: string
}
type IconKind = 'choice' | 'records' | 'changes' | 'form'

export type InteractionPayloads = {
  [Kind in InteractionKind]: z.infer<(typeof payloadSchemas)[Kind]> & (Kind extends IconKind ? WithIcon : unknown)
}

/** A request without its state: what is asked, with the payload that its kind has. */
export type InteractionRequest = {
  [Kind in InteractionKind]: { kind: Kind; payload: InteractionPayloads[Kind] }
}[InteractionKind]

const knownMembers = new Set(Object.values(payloadSchemas).flatMap((schema) => Object.keys(schema.shape)))
const membersWithIcon = ['source', 'records', 'changes', 'form']

export function normalizeRequest(kind: InteractionKind, received: JsonObject): InteractionRequest | null {
  const schema: z.ZodObject = payloadSchemas[kind]
  if (Object.keys(received).some((member) => knownMembers.has(member) && !Object.hasOwn(schema.shape, member)))
    return null
  const payload = rebuiltBy<JsonObject>(schema, received)
  if (!payload) return null
  const icon = membersWithIcon.some((member) => Object.hasOwn(payload, member)) && received.source_icon_url
  return { kind, payload: { ...payload, ...(isWebUrl(icon, 8192) && { source_icon_url: icon }) } } as InteractionRequest
}
