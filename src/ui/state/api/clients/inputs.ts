import { isObject, type JsonObject } from '#shared/checks.ts'
import { normalizeTranscript } from '#shared/records/message.ts'
import type { ConversationRecord } from '../../conversation/types.ts'
import type { SendOptions } from '../../delivery/types.ts'
import { type ApiRequest, idempotent, ofAgent } from '../request.ts'

export interface RequesterOptions {
  readonly requesterUserId?: string | undefined
  readonly signal?: AbortSignal | undefined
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

interface Teammates {
  readonly browsers: readonly { readonly name: string; readonly label: string; readonly description: string }[]
  readonly agents: readonly MentionedAgent[]
  readonly integrations?: readonly MentionedIntegration[] | null
}

/** A short-lived credential for the voice provider. */
export interface VoiceSession {
  readonly value: string
}

const requester = (id: string | undefined) => ({ 'X-Quillmar-Requester-Id': id })

function suggestionsOf({ browsers, agents, integrations }: Teammates): ComposerSuggestion[] {
  const hidden = { skill_model_visible: false }
  return [
    ...browsers.map(({ name, label, description }) => ({
      source: 'browser',
      name,
      display_name: label,
      description,
      ...hidden,
    })),
    ...agents.map((agent) => ({
      source: 'agent',
      name: agent.slug,
      display_name: agent.name,
      description: `@${agent.slug}`,
      ...hidden,
      agent,
    })),
    ...(integrations ?? []).map((integration) => ({
      source: 'integration',
      name: integration.slug,
      display_name: integration.name,
      description: integration.description,
      ...hidden,
      integration,
    })),
  ]
}

export async function readConversation(
  request: ApiRequest,
  organizationId: string,
  agentId: string,
  query: Readonly<Record<string, string | null | undefined>>,
  { signal, inputKey }: { signal?: AbortSignal | undefined; inputKey?: string | undefined } = {},
): Promise<ConversationRecord> {
  const record = await request<ConversationRecord>('GET /agents/{id}/orlet', ofAgent(organizationId, agentId), {
    query,
    headers: { 'Idempotency-Key': inputKey },
    signal,
  })
  return normalizeTranscript(record)
}

/** Everything that the composer and the open conversation ask for. */
export function createInputsApi(request: ApiRequest) {
  const commands = async (organizationId: string, agentId: string, conversationId: string, signal?: AbortSignal) => {
    const answer = await request<{ commands: ComposerSuggestion[] }>(
      'GET /agents/{id}/orlet/commands',
      ofAgent(organizationId, agentId),
      { query: { conversation_id: conversationId }, signal },
    )
    return answer.commands
  }

  return {
    commands,

    send: (
      organizationId: string,
      agentId: string,
      key: string,
      body: Readonly<Record<string, unknown>>,
      { signal, durable, requesterUserId }: SendOptions = {},
    ) =>
      request<unknown>('POST /agents/{id}/orlet/inputs', ofAgent(organizationId, agentId), {
        headers: {
          ...idempotent(key),
          ...requester(requesterUserId),
          'X-Quillmar-Input-Delivery': durable ? 'durable' : undefined,
        },
        body,
        signal,
      }),

    delivery: (
      organizationId: string,
      agentId: string,
      key: string,
      conversationId: string,
      requesterMembershipId?: string,
      signal?: AbortSignal,
      requesterUserId?: string,
    ) =>
      request<unknown>('GET /agents/{id}/orlet/input_delivery', ofAgent(organizationId, agentId), {
        query: { conversation_id: conversationId, requester_membership_id: requesterMembershipId },
        headers: { ...idempotent(key), ...requester(requesterUserId) },
        signal,
      }),

    /** With `inputKey` the record names the run of that input. */
    read: (
      organizationId: string,
      agentId: string,
      conversationId: string,
      cursor?: string | null,
      runId?: string | null,
      requesterMembershipId?: string | null,
      inputKey?: string,
    ) =>
      readConversation(
        request,
        organizationId,
        agentId,
        {
          conversation_id: conversationId,
          cursor,
          run_id: runId,
          requester_membership_id: requesterMembershipId,
        },
        { inputKey },
      ),

    prepareAttachment: (organizationId: string, agentId: string, file: NewAttachment, options: RequesterOptions = {}) =>
      request<PreparedAttachment>('POST /agents/{id}/orlet/attachments', ofAgent(organizationId, agentId), {
        headers: requester(options.requesterUserId),
        body: file,
        signal: options.signal,
      }),

    async uploadAttachmentPart(
      organizationId: string,
      agentId: string,
      attachmentId: string,
      index: number,
      bytes: Blob,
      options: RequesterOptions = {},
    ): Promise<void> {
      const body = new Uint8Array(await bytes.arrayBuffer())
      await request.done(
        'PUT /agents/{id}/orlet/attachments/{attachment_id}/parts/{index}',
        { ...ofAgent(organizationId, agentId), attachment_id: attachmentId, index },
        { headers: requester(options.requesterUserId), body, signal: options.signal },
      )
    },

    completeAttachment: (
      organizationId: string,
      agentId: string,
      attachmentId: string,
      options: RequesterOptions = {},
    ) =>
      request<StoredAttachment>(
        'POST /agents/{id}/orlet/attachments/{attachment_id}/complete',
        { ...ofAgent(organizationId, agentId), attachment_id: attachmentId },
        { headers: requester(options.requesterUserId), body: {}, signal: options.signal },
      ),

    async composerSuggestions(
      organizationId: string,
      agentId: string,
      conversationId: string,
      kind: string,
      signal?: AbortSignal,
      query = '',
    ): Promise<ComposerSuggestion[]> {
      if (kind !== 'agents') return commands(organizationId, agentId, conversationId, signal)
      return suggestionsOf(
        await request<Teammates>('GET /agents/{id}/orlet/teammates', ofAgent(organizationId, agentId), {
          query: { q: query },
          signal,
        }),
      )
    },

    image: (
      organizationId: string,
      agentId: string,
      conversationId: string,
      messageId: string,
      index: number,
      signal?: AbortSignal,
    ) =>
      request<Blob>('GET /agents/{id}/orlet/message_image', ofAgent(organizationId, agentId), {
        query: { conversation_id: conversationId, message_id: messageId, index },
        answer: 'blob',
        signal,
      }),

    transcriptionSession: (organizationId: string, agentId: string, signal?: AbortSignal) =>
      request<VoiceSession>('POST /agents/{id}/orlet/transcription_session', ofAgent(organizationId, agentId), {
        body: {},
        signal,
      }),

    callSession: (organizationId: string, agentId: string, signal?: AbortSignal) =>
      request<VoiceSession>('POST /agents/{id}/orlet/call_session', ofAgent(organizationId, agentId), {
        body: {},
        signal,
      }),

    warm: (organizationId: string, agentId: string, conversationId: string) =>
      request<unknown>('POST /agents/{id}/orlet/warm', ofAgent(organizationId, agentId), {
        body: { conversation_id: conversationId },
      }),

    markedRead: (organizationId: string, agentId: string, key: string, body: { surface: string; source: string }) =>
      request<unknown>('POST /agents/{id}/orlet/marked_read', ofAgent(organizationId, agentId), {
        headers: idempotent(key),
        body,
      }),

    browserOpened: (organizationId: string, agentId: string, key: string, body: { surface: string; source: string }) =>
      request<unknown>('POST /agents/{id}/orlet/browser_opened', ofAgent(organizationId, agentId), {
        headers: idempotent(key),
        body,
      }),

    missionControlCard: (organizationId: string, agentId: string, conversationId = 'main', signal?: AbortSignal) =>
      request<JsonObject>('GET /agents/{id}/orlet/mission_control_card', ofAgent(organizationId, agentId), {
        query: { conversation_id: conversationId },
        signal,
      }),

    usage: (organizationId: string, agentId: string, conversationId: string, signal?: AbortSignal) =>
      request<JsonObject>('GET /agents/{id}/orlet/usage', ofAgent(organizationId, agentId), {
        query: { conversation_id: conversationId },
        signal,
      }),

    runUsage: (organizationId: string, agentId: string, window: string, signal?: AbortSignal) =>
      request<JsonObject>('GET /agents/{id}/orlet/run_usage', ofAgent(organizationId, agentId), {
        query: { window },
        signal,
      }),

    debug: (organizationId: string, agentId: string, conversationId: string, signal?: AbortSignal) =>
      request<JsonObject>('GET /agents/{id}/orlet/debug', ofAgent(organizationId, agentId), {
        query: { conversation_id: conversationId },
        signal,
      }),

    async preview(sourceLink: string, signal?: AbortSignal): Promise<{ readonly title?: string | null }> {
      const token = new URL(sourceLink).searchParams.get('token') ?? ''
      const preview = await request<unknown>('GET /api/v1/agent_web_previews', {}, { query: { token }, signal })
      if (!isObject(preview)) throw new Error('Source preview unavailable')
      return preview
    },
  }
}
