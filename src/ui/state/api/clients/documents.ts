import type { JsonObject } from '#shared/checks.ts'
import type { CursorPage, ListedRecord } from '../records.ts'
import { type ApiRequest, inOrganization } from '../request.ts'

export interface DocumentPage {
  readonly organization: { readonly slug: string }
  readonly preview: { readonly kind: string; readonly [member: string]: unknown }
  readonly artefact: { readonly id: string; readonly [member: string]: unknown }
  readonly selected_path?: string | null
  readonly [member: string]: unknown
}

export function createDocumentsApi(request: ApiRequest) {
  const of = (organizationId: string, reference: string) => ({
    organization_id: organizationId,
    artefact_ref: reference,
  })
  const threadPath = '/artefacts/{artefact_ref}/comment_threads/{anchor}' as const
  const thread = async (...call: Parameters<typeof request<{ thread: JsonObject }>>) =>
    (await request<{ thread: JsonObject }>(...call)).thread

  return {
    async list(organizationId: string, cursor?: string | null, signal?: AbortSignal, createdByAgent?: string) {
      const page = await request<CursorPage & { artefacts: readonly ListedRecord[] }>(
        'GET /artefacts',
        inOrganization(organizationId),
        { query: { editable: true, limit: 50, cursor, created_by_agent: createdByAgent }, signal },
      )
      return { documents: page.artefacts, next: page.pagination?.next ?? null }
    },

    page: (
      organizationId: string,
      reference: string,
      { signal, version, file }: { signal?: AbortSignal; version?: number; file?: string } = {},
    ) =>
      request<DocumentPage>('GET /artefacts/{artefact_ref}/page', of(organizationId, reference), {
        query: { version, file },
        signal,
      }),

    saveDraft: (
      organizationId: string,
      reference: string,
      body: { readonly content: string; readonly revision: unknown },
    ) =>
      request<{ version: number; revision: unknown }>(
        'PUT /artefacts/{artefact_ref}/draft',
        of(organizationId, reference),
        { body },
      ),

    createThread: (organizationId: string, reference: string, body: JsonObject) =>
      thread('POST /artefacts/{artefact_ref}/comment_threads', of(organizationId, reference), { body }),

    reply: (organizationId: string, reference: string, anchor: string, text: string) =>
      thread(`POST ${threadPath}/comments`, { ...of(organizationId, reference), anchor }, { body: { body: text } }),

    setResolved: (organizationId: string, reference: string, anchor: string, resolved: boolean) =>
      thread(`PATCH ${threadPath}`, { ...of(organizationId, reference), anchor }, { body: { resolved } }),
  }
}
