import { isObject, isSafeCount, type JsonObject } from '#shared/checks.ts'
import {
  anything,
  filledText,
  listOf,
  object,
  or,
  orEmpty,
  orFalse,
  parseJson,
  type Reader,
  readWhen,
  recordOf,
  text,
} from '#shared/readers.ts'
import { unreadableAnswer } from '#shared/service-call.ts'
import { checkCard, loadCardCheckFor } from '../card-check.ts'
import { conversationRecord } from '../conversation-record.ts'
import { conversationUsage } from '../conversation-usage.ts'
import { type AgentCall, type ApiRequest, type ConversationCall, idempotent, type PageCall } from '../request.ts'
import { runUsage, type UsageWindow } from '../run-usage.ts'

/** A call on behalf of a person who need not be the one that is signed in. */
interface RequesterCall extends AgentCall {
  readonly requesterUserId?: string | undefined
}

export interface NewAttachment {
  readonly file_name: string
  readonly content_type: string
  readonly byte_size: number
}

export interface PreparedAttachment {
  readonly id: string
  readonly part_size: number
  readonly part_count: number
}

export interface StoredAttachment {
  readonly id: string
  readonly status: string
}

export interface MentionedAgent {
  readonly id: string
  readonly name: string
  readonly slug: string
  readonly avatar?: JsonObject | null
  readonly persona?: JsonObject | null
}

export interface MentionedIntegration {
  readonly slug: string
  readonly name: string
  readonly description: string
  readonly toolkit: string
}

export interface ComposerSuggestion {
  readonly source: string
  readonly name: string
  readonly display_name: string
  readonly description: string
  readonly skill_model_visible: boolean
  readonly agent?: MentionedAgent
  readonly integration?: MentionedIntegration
}

/** A short-lived credential for the voice provider. */
export interface VoiceSession {
  readonly value: string
}

const requester = (id: string | undefined) => ({ 'X-Quillmar-Requester-Id': id })

export interface SourcePreview {
  readonly title?: string | null
}

/* The checks */

const sourcePreview = recordOf<SourcePreview>({}, { title: text })

const preparedAttachment = recordOf<PreparedAttachment>(
  {
    id: filledText,
    part_size: readWhen((value): value is number => Number.isSafeInteger(value) && (value as number) > 0),
    part_count: readWhen(isSafeCount),
  },
  {},
)
const storedAttachment = recordOf<Partial<StoredAttachment> & Pick<StoredAttachment, 'status'>>(
  { status: text },
  { id: filledText },
)
const voiceSession = recordOf<VoiceSession>({ value: filledText }, {})

const mentionedAgent = recordOf<MentionedAgent>(
  { id: filledText, name: text, slug: filledText },
  { avatar: object, persona: object },
)
const mentionedIntegration = recordOf<MentionedIntegration>(
  { slug: filledText, name: text, description: or(text, ''), toolkit: or(text, '') },
  {},
)

const everyCommand = recordOf<ComposerSuggestion>(
  {
    source: or(text, 'command'),
    name: filledText,
    display_name: or(text, ''),
    description: or(text, ''),
    skill_model_visible: orFalse,
  },
  { agent: mentionedAgent, integration: mentionedIntegration },
)
const command: Reader<ComposerSuggestion> = (value) => {
  const found = everyCommand(value)
  return found && { ...found, display_name: found.display_name || found.name }
}
const commandsAnswer = recordOf<{ readonly commands: readonly ComposerSuggestion[] }>({ commands: listOf(command) }, {})

const hidden = { skill_model_visible: false }

const browserSuggestion: Reader<ComposerSuggestion> = (value) => {
  const browser = recordOf<{ readonly name: string; readonly label: string; readonly description: string }>(
    { name: filledText, label: or(text, ''), description: or(text, '') },
    {},
  )(value)
  if (!browser) return undefined
  const { name, label, description } = browser
  return { source: 'browser', name, display_name: label || name, description, ...hidden }
}

const agentSuggestion: Reader<ComposerSuggestion> = (value) => {
  const agent = mentionedAgent(value)
  if (!agent) return undefined
  const { slug, name } = agent
  return { source: 'agent', name: slug, display_name: name, description: `@${slug}`, ...hidden, agent }
}

const integrationSuggestion: Reader<ComposerSuggestion> = (value) => {
  const integration = mentionedIntegration(value)
  if (!integration) return undefined
  const { slug, name, description } = integration
  return { source: 'integration', name: slug, display_name: name, description, ...hidden, integration }
}

/** The colleagues that a message can name: browsers, agents and apps, in this order. */
const teammates: Reader<readonly ComposerSuggestion[]> = (value) =>
  isObject(value)
    ? [
        ...orEmpty(browserSuggestion)(value.browsers),
        ...orEmpty(agentSuggestion)(value.agents),
        ...orEmpty(integrationSuggestion)(value.integrations),
      ]
    : undefined

const readRecord = conversationRecord(checkCard)

export async function readConversation(
  request: ApiRequest,
  call: ConversationCall,
  query: Readonly<Record<string, string | null | undefined>>,
  inputKey?: string,
) {
  const answer = await request('GET /agents/{agentId}/orlet', call, anything, {
    query: { conversation_id: call.conversationId, ...query },
    headers: { 'Idempotency-Key': inputKey },
  })
  await loadCardCheckFor(answer)
  const record = readRecord(
    // An answer without the id is still the answer to this question.
    isObject(answer) ? { ...answer, conversation_id: answer.conversation_id ?? call.conversationId } : answer,
  )
  if (!record) throw unreadableAnswer()
  return record
}

/** What the person did, told for the statistics. */
type NoticeCall = AgentCall & {
  readonly key: string
  readonly body: { readonly surface: string; readonly source: string }
}

/** Everything that the composer and the open conversation ask for. */
export function createInputsApi(request: ApiRequest) {
  const base = '/agents/{agentId}/orlet'
  const attachmentPath = `${base}/attachments/{attachmentId}` as const
  const of = ({ conversationId }: ConversationCall) => ({ query: { conversation_id: conversationId } })

  const commands = async (call: ConversationCall) =>
    (await request(`GET ${base}/commands`, call, commandsAnswer, of(call))).commands

  return {
    commands,

    send: ({
      key,
      body,
      durable,
      requesterUserId,
      ...call
    }: RequesterCall & {
      readonly key: string
      readonly body: Readonly<Record<string, unknown>>
      readonly durable?: boolean | undefined
    }) =>
      request(`POST ${base}/inputs`, call, anything, {
        headers: {
          ...idempotent(key),
          ...requester(requesterUserId),
          'X-Quillmar-Input-Delivery': durable ? 'durable' : undefined,
        },
        body,
      }),

    delivery: ({
      key,
      requesterMembershipId,
      requesterUserId,
      ...call
    }: RequesterCall &
      ConversationCall & { readonly key: string; readonly requesterMembershipId?: string | undefined }) =>
      request(`GET ${base}/input_delivery`, call, anything, {
        query: { conversation_id: call.conversationId, requester_membership_id: requesterMembershipId },
        headers: { ...idempotent(key), ...requester(requesterUserId) },
      }),

    /** With `inputKey` the record names the run of that input. */
    read: ({
      cursor,
      runId,
      requesterMembershipId,
      inputKey,
      ...call
    }: ConversationCall &
      PageCall & {
        readonly runId?: string | null | undefined
        readonly requesterMembershipId?: string | null | undefined
        readonly inputKey?: string
      }) =>
      readConversation(
        request,
        call,
        { cursor, run_id: runId, requester_membership_id: requesterMembershipId },
        inputKey,
      ),

    prepareAttachment: ({ file, requesterUserId, ...call }: RequesterCall & { readonly file: NewAttachment }) =>
      request(`POST ${base}/attachments`, call, preparedAttachment, {
        headers: requester(requesterUserId),
        body: file,
        canEnd: true,
      }),

    async uploadAttachmentPart({
      bytes,
      requesterUserId,
      ...call
    }: RequesterCall & { readonly attachmentId: string; readonly index: number; readonly bytes: Blob }): Promise<void> {
      const body = new Uint8Array(await bytes.arrayBuffer())
      await request.done(`PUT ${attachmentPath}/parts/{index}`, call, {
        headers: requester(requesterUserId),
        body,
        canEnd: true,
      })
    },

    async completeAttachment({
      requesterUserId,
      ...call
    }: RequesterCall & { readonly attachmentId: string }): Promise<StoredAttachment> {
      const answer = await request(`POST ${attachmentPath}/complete`, call, storedAttachment, {
        headers: requester(requesterUserId),
        body: {},
        canEnd: true,
      })
      return { id: call.attachmentId, ...answer }
    },

    composerSuggestions: async ({
      kind,
      search = '',
      ...call
    }: ConversationCall & { readonly kind: string; readonly search?: string | undefined }) =>
      kind === 'agents' ? request(`GET ${base}/teammates`, call, teammates, { query: { q: search } }) : commands(call),

    image: ({ messageId, index, ...call }: ConversationCall & { readonly messageId: string; readonly index: number }) =>
      request.blob(`GET ${base}/message_image`, call, {
        query: { conversation_id: call.conversationId, message_id: messageId, index },
      }),

    transcriptionSession: (call: AgentCall) =>
      request(`POST ${base}/transcription_session`, call, voiceSession, { body: {}, canEnd: true }),

    callSession: (call: AgentCall) =>
      request(`POST ${base}/call_session`, call, voiceSession, { body: {}, canEnd: true }),

    warm: (call: ConversationCall) =>
      request.done(`POST ${base}/warm`, call, { body: { conversation_id: call.conversationId } }),

    markedRead: ({ key, body, ...call }: NoticeCall) =>
      request.done(`POST ${base}/marked_read`, call, { headers: idempotent(key), body }),

    browserOpened: ({ key, body, ...call }: NoticeCall) =>
      request.done(`POST ${base}/browser_opened`, call, { headers: idempotent(key), body }),

    missionControlCard: (call: ConversationCall) => request(`GET ${base}/mission_control_card`, call, object, of(call)),

    usage: (call: ConversationCall) => request(`GET ${base}/usage`, call, conversationUsage, of(call)),

    runUsage: ({ window, ...call }: AgentCall & { readonly window: UsageWindow }) =>
      request(`GET ${base}/run_usage`, call, runUsage, { query: { window } }),

    debug: (call: ConversationCall) => request(`GET ${base}/debug`, call, object, of(call)),

    async preview(sourceLink: string, signal?: AbortSignal): Promise<SourcePreview> {
      const token = new URL(sourceLink).searchParams.get('token') ?? ''
      const answer = await request.text('GET /api/v1/agent_web_previews', { signal }, { query: { token } })
      const preview = sourcePreview(parseJson(answer))
      if (!preview) throw new Error('Source preview unavailable')
      return preview
    },
  }
}
