import { TavApiError } from '#shared/api-error.ts'
import { filledText, or, oneOf, recordOf, text } from '#shared/readers.ts'
import type { ConnectFlow } from '#ui/agent/integrations/connect/connect-flow.ts'
import type { ApiClient } from '#ui/state/api/api-client.ts'
import type { WorkspaceCache } from '#ui/state/cache/types.ts'

export type McpAuthMode = 'API_KEY' | 'DCR_OAUTH' | 'NO_AUTH'

export type CustomMcpBody = {
  readonly name: string
  readonly url: string
  readonly auth_mode: McpAuthMode
  /** Only with `DCR_OAUTH`. */
  readonly discovery_url?: string
}

/** The server that the person adds. It is kept on disk, so that an answer that was lost makes no second one. */
export interface CustomMcpDraft {
  readonly body: CustomMcpBody
  /** Since it was sent. */
  readonly key?: string
  /** Since the service has made it. */
  readonly connectionId?: string
}

export const emptyMcpBody: CustomMcpBody = { name: '', url: '', auth_mode: 'API_KEY' }

const readDraft = recordOf<CustomMcpDraft>(
  {
    body: recordOf<CustomMcpBody>(
      { name: or(text, ''), url: or(text, ''), auth_mode: or(oneOf('API_KEY', 'DCR_OAUTH', 'NO_AUTH'), 'API_KEY') },
      { discovery_url: text },
    ),
  },
  { key: filledText, connectionId: filledText },
)

export const mcpDraftOf = (value: unknown): CustomMcpDraft | null => readDraft(value) ?? null

/** Answers after which trying the same again is of no use: the person gets the form back. */
const finalStatuses = new Set([400, 403, 404, 409, 410, 413, 422])

export interface AddMcpServer {
  readonly api: { readonly store: Pick<ApiClient['store'], 'createCustomMcp'> }
  readonly organizationId: string
  readonly data: Pick<WorkspaceCache, 'storeDrafts' | 'saveStoreDraft' | 'clearStoreDraft'>
  readonly flow: ConnectFlow
}

/** Makes the server of the draft, or goes on where an earlier attempt ended, and has the person sign in to it. */
export async function addMcpServer({ api, organizationId, data, flow }: AddMcpServer): Promise<void> {
  flow.check()
  const draft = mcpDraftOf(data.storeDrafts.get('mcp')?.value)
  if (!draft) return
  const { body } = draft
  const key = draft.key ?? crypto.randomUUID()
  await data.saveStoreDraft({ ...draft, key })
  flow.check()
  try {
    let id = draft.connectionId
    if (id === undefined) {
      const connection = await api.store.createCustomMcp({ organizationId, key, body: { ...body } })
      flow.check()
      id = connection.id
      await data.saveStoreDraft({ body, key, connectionId: id })
    }
    await flow.openSignIn({ id, ownership: 'organization' })
  } catch (error) {
    const isFinal = error instanceof TavApiError && finalStatuses.has(error.status)
    if (isFinal && flow.isCurrent()) await data.saveStoreDraft({ body })
    throw error
  }
  await flow.refresh()
  flow.check()
  await data.clearStoreDraft()
}
