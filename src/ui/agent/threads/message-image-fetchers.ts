import type { QueryClient } from '@tanstack/query-core'
import { buildSettings } from '#shared/build-settings.ts'
import type { ApiClient } from '#ui/state/api/api-client.ts'
import type { FetchMessageImage } from '#ui/conversation/images/attachments.tsx'
import type { LibraryImageSource } from '#ui/state/api/library-link.ts'

export interface ConversationSelection {
  readonly organizationId: string
  readonly agentId: string
  readonly conversationId: string
}

export interface MessageImageFetchers {
  readonly fetchImage: FetchMessageImage
  readonly libraryImages: LibraryImageSource
}

/** An image never changes under its id, so it is fetched once and kept for a while after its last use. */
const caching = { staleTime: Infinity, gcTime: 300_000 }

export function createMessageImageFetchers(
  { conversations, sidebar }: Pick<ApiClient, 'conversations' | 'sidebar'>,
  queryClient: QueryClient,
  { organizationId, agentId, conversationId }: ConversationSelection,
): MessageImageFetchers {
  return {
    fetchImage: (messageId, index) =>
      queryClient.fetchQuery({
        ...caching,
        queryKey: ['message-image', organizationId, agentId, conversationId, messageId, index],
        queryFn: () => conversations.image({ organizationId, agentId, conversationId, messageId, index }),
      }),
    libraryImages: {
      organizationId,
      agentId,
      origins: [buildSettings.webOrigin],
      fetch: (fileId) =>
        queryClient.fetchQuery({
          ...caching,
          queryKey: ['library-image', organizationId, agentId, fileId],
          queryFn: () => sidebar.libraryImage({ organizationId, agentId, artifactId: fileId }),
        }),
      fetchVideo: (fileId, signal) => sidebar.libraryVideo({ organizationId, agentId, artifactId: fileId, signal }),
    },
  }
}
