import { assertApiOk } from '#shared/api-error.ts'
import type { JsonObject } from '#shared/checks.ts'
import { inlineImageAccept, isNotInlineImage, isNotVideo, mediaType, videoAccept } from '#shared/inline-media.ts'
import type { ServiceMethod } from '#shared/service-call.ts'
import { contentDispositionFilename, readInlineImageChunks } from '../attachments.ts'
import type {
  AgentSettings,
  ItemsPage,
  LibraryPage,
  PendingSubscriptionChange,
  RoutinesPage,
  SkillsValue,
  SubscriptionAction,
  SubscriptionState,
} from '../records.ts'
import { type ApiRequest, ofAgent } from '../request.ts'

const downloadRoute = 'GET /agents/{id}/orlet/library/{artifact_id}/download'

/** The data of an agent's settings panel. */
export function createSidebarApi(request: ApiRequest) {
  const reads =
    <T>(path: string) =>
    (organizationId: string, agentId: string, signal?: AbortSignal) =>
      request<T>(`GET /agents/{id}/orlet/${path}`, ofAgent(organizationId, agentId), { signal })

  const pages =
    <T>(path: string) =>
    (organizationId: string, agentId: string, cursor?: string | null, signal?: AbortSignal) =>
      request<T>(`GET /agents/{id}/orlet/${path}`, ofAgent(organizationId, agentId), { query: { cursor }, signal })

  const changes =
    <T, Body extends object = JsonObject>(method: ServiceMethod, path: string) =>
    (organizationId: string, agentId: string, body: Body, signal?: AbortSignal) =>
      request<T>(`${method} /agents/{id}/orlet/${path}`, ofAgent(organizationId, agentId), { body, signal })

  const ofArtifact = (organizationId: string, agentId: string, artifactId: string) => ({
    ...ofAgent(organizationId, agentId),
    artifact_id: artifactId,
  })

  const openMedia = async (
    params: ReturnType<typeof ofArtifact>,
    accept: string,
    isRefused: (headers: Headers) => boolean,
    refusal: string,
    signal: AbortSignal | undefined,
  ) => {
    const result = await request.result<ReadableStream<Uint8Array<ArrayBuffer>> | null>(downloadRoute, params, {
      headers: { Accept: accept },
      answer: 'stream',
      signal,
    })
    assertApiOk(result)
    const { headers } = result.response as Response
    if (result.data && !isRefused(headers)) return { stream: result.data, headers }
    await result.data?.cancel()
    throw new Error(refusal)
  }

  return {
    runtime: reads<JsonObject>('runtime'),
    updateRuntime: changes<JsonObject>('PATCH', 'runtime'),
    resetRuntime: changes<JsonObject>('POST', 'runtime/reset'),
    environment: reads<JsonObject>('environment'),
    updateEnvironment: changes<JsonObject>('PATCH', 'environment'),

    subscriptions: (organizationId: string, agentId: string, signal?: AbortSignal, refreshProvider?: string) =>
      request<SubscriptionState>('GET /agents/{id}/orlet/subscriptions', ofAgent(organizationId, agentId), {
        query: { refresh_provider: refreshProvider },
        signal,
      }),
    updateSubscriptions: changes<SubscriptionState | PendingSubscriptionChange, SubscriptionAction>(
      'POST',
      'subscriptions',
    ),
    subscriptionModels: (organizationId: string, agentId: string, profileId: string, signal?: AbortSignal) =>
      request<{ models: readonly JsonObject[] }>(
        'GET /agents/{id}/orlet/subscriptions/models',
        ofAgent(organizationId, agentId),
        { query: { profile_id: profileId }, signal },
      ),

    skills: reads<SkillsValue>('skills'),
    updateSkill: changes<SkillsValue, { name: string; enabled: boolean; version: string }>('POST', 'skills'),
    settings: reads<AgentSettings>('settings'),
    updateSettings: changes<AgentSettings>('PATCH', 'settings'),
    updateModel: changes<unknown>('PATCH', 'model'),

    routines: pages<RoutinesPage>('routines'),
    updateRoutine: (
      organizationId: string,
      agentId: string,
      routineId: string,
      change: boolean | JsonObject,
      signal?: AbortSignal,
    ) =>
      request<unknown>(
        'POST /agents/{id}/orlet/routines/{routine_id}',
        { ...ofAgent(organizationId, agentId), routine_id: routineId },
        { body: typeof change === 'boolean' ? { enabled: change } : change, signal },
      ),

    library: pages<LibraryPage>('library'),
    pullRequests: pages<ItemsPage>('pull_requests'),
    sites: pages<LibraryPage>('sites'),

    download: (organizationId: string, agentId: string, artifactId: string, signal?: AbortSignal) =>
      request<Blob>(downloadRoute, ofArtifact(organizationId, agentId, artifactId), { answer: 'blob', signal }),

    async libraryImage(organizationId: string, agentId: string, artifactId: string, signal?: AbortSignal) {
      const { stream, headers } = await openMedia(
        ofArtifact(organizationId, agentId, artifactId),
        inlineImageAccept,
        isNotInlineImage,
        'This Library file is not an inline image',
        signal,
      )
      const name = contentDispositionFilename(headers.get('content-disposition')) ?? artifactId
      return new File(await readInlineImageChunks(stream), name, { type: mediaType(headers.get('content-type')) })
    },

    async libraryVideo(organizationId: string, agentId: string, artifactId: string, signal?: AbortSignal) {
      const { stream, headers } = await openMedia(
        ofArtifact(organizationId, agentId, artifactId),
        videoAccept,
        isNotVideo,
        'This Library file is not a video',
        signal,
      )
      return new Blob([await new Response(stream).arrayBuffer()], { type: mediaType(headers.get('content-type')) })
    },
  }
}
