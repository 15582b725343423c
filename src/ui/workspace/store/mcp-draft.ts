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
  /** For answers that say that there is no server. After any other there may be one, which must not be made again. */
  const giveFormBackAfter =
    (...statuses: number[]) =>
    async (error: unknown): Promise<never> => {
      const isRefused = error instanceof TavApiError && statuses.includes(error.status)
      if (isRefused && flow.isCurrent()) await data.saveStoreDraft({ body })
      throw error
    }
  await data.saveStoreDraft({ ...draft, key })
  flow.check()
  let id = draft.connectionId
  if (id === undefined) {
    const connection = await api.store
      .createCustomMcp({ organizationId, key, body: { ...body } })
      .catch(giveFormBackAfter(400, 403, 413, 422))
    flow.check()
    id = connection.id
    await data.saveStoreDraft({ body, key, connectionId: id })
  }
  await flow.openSignIn({ id, ownership: 'organization' }).catch(giveFormBackAfter(404, 410))
  await flow.refresh()
  flow.check()
  await data.clearStoreDraft()
}
