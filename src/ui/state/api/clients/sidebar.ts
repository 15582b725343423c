import { assertApiOk } from '#shared/api-error.ts'
import { isObject, type JsonObject } from '#shared/checks.ts'
import { inlineImageAccept, isNotInlineImage, isNotVideo, mediaType, videoAccept } from '#shared/inline-media.ts'
import { anything, flag, listOf, object, type Reader, recordOf } from '#shared/readers.ts'
import type { ServiceMethod } from '#shared/service-call.ts'
import { contentDispositionFilename, readInlineImageChunks } from '../attachments.ts'
import { environmentSettings, runtimeSettings } from '../computer-records.ts'
import {
  agentSettings,
  itemsPage,
  libraryPage,
  routine,
  routinesPage,
  sitesPage,
  skillsValue,
  subscriptionState,
} from '../record-readers.ts'
import type { PendingSubscriptionChange, Routine, SubscriptionAction, SubscriptionState } from '../records.ts'
import type { AgentCall, ApiRequest, PageCall } from '../request.ts'

type ArtifactCall = AgentCall & { readonly artifactId: string }

const downloadRoute = 'GET /agents/{agentId}/orlet/library/{artifactId}/download'

const subscriptionModels = recordOf<{ readonly models: readonly JsonObject[] }>({ models: listOf(object) }, {})

const subscriptionChange: Reader<SubscriptionState | PendingSubscriptionChange> = (value) =>
  isObject(value) && 'pending' in value ? (value as unknown as PendingSubscriptionChange) : subscriptionState(value)

const routineAnswer = recordOf<{ readonly routine: Routine; readonly can_manage?: boolean }>(
  { routine },
  { can_manage: flag },
)

/** The data of an agent's settings panel. */
export function createSidebarApi(request: ApiRequest) {
  const base = '/agents/{agentId}/orlet'

  const reads =
    <T>(path: string, read: Reader<T>) =>
    (call: AgentCall) =>
      request(`GET ${base}/${path}`, call, read)

  const pages =
    <T>(path: string, read: Reader<T>) =>
    ({ cursor, ...call }: AgentCall & PageCall) =>
      request(`GET ${base}/${path}`, call, read, { query: { cursor } })

  const changes =
    <T, Body extends object = JsonObject>(method: ServiceMethod, path: string, read: Reader<T>) =>
    ({ body, ...call }: AgentCall & { readonly body: Body }) =>
      request(`${method} ${base}/${path}`, call, read, { body })

  const openMedia = async (
    call: ArtifactCall,
    accept: string,
    isRefused: (headers: Headers) => boolean,
    refusal: string,
  ) => {
    const result = await request.stream(downloadRoute, call, { headers: { Accept: accept } })
    assertApiOk(result)
    const { headers } = result.response as Response
    if (result.data && !isRefused(headers)) return { stream: result.data, headers }
    await result.data?.cancel()
    throw new Error(refusal)
  }

  return {
    runtime: reads('runtime', runtimeSettings),
    updateRuntime: changes('PATCH', 'runtime', runtimeSettings),
    resetRuntime: changes('POST', 'runtime/reset', runtimeSettings),
    environment: reads('environment', environmentSettings),
    updateEnvironment: changes('PATCH', 'environment', environmentSettings),

    subscriptions: ({ refreshProvider, ...call }: AgentCall & { readonly refreshProvider?: string | undefined }) =>
      request(`GET ${base}/subscriptions`, call, subscriptionState, { query: { refresh_provider: refreshProvider } }),
    updateSubscriptions: changes<SubscriptionState | PendingSubscriptionChange, SubscriptionAction>(
      'POST',
      'subscriptions',
      subscriptionChange,
    ),
    subscriptionModels: ({ profileId, ...call }: AgentCall & { readonly profileId: string }) =>
      request(`GET ${base}/subscriptions/models`, call, subscriptionModels, { query: { profile_id: profileId } }),

    skills: reads('skills', skillsValue),
    updateSkill: changes('POST', 'skills', skillsValue),
    settings: reads('settings', agentSettings),
    updateModel: changes('PATCH', 'model', anything),

    routines: pages('routines', routinesPage),
    updateRoutine: ({
      change,
      ...call
    }: AgentCall & { readonly routineId: string; readonly change: boolean | JsonObject }) =>
      request(`POST ${base}/routines/{routineId}`, call, routineAnswer, {
        body: typeof change === 'boolean' ? { enabled: change } : change,
      }),

    library: pages('library', libraryPage),
    pullRequests: pages('pull_requests', itemsPage),
    sites: pages('sites', sitesPage),

    download: (call: ArtifactCall) => request.blob(downloadRoute, call),

    async libraryImage(call: ArtifactCall) {
      const refusal = 'This Library file is not an inline image'
      const { stream, headers } = await openMedia(call, inlineImageAccept, isNotInlineImage, refusal)
      const name = contentDispositionFilename(headers.get('content-disposition')) ?? call.artifactId
      return new File(await readInlineImageChunks(stream), name, { type: mediaType(headers.get('content-type')) })
    },

    async libraryVideo(call: ArtifactCall) {
      const refusal = 'This Library file is not a video'
      const { stream, headers } = await openMedia(call, videoAccept, isNotVideo, refusal)
      return new Blob([await new Response(stream).arrayBuffer()], { type: mediaType(headers.get('content-type')) })
    },
  }
}
