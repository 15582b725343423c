import type { QueryClient } from '@tanstack/query-core'
import { dequal } from 'dequal/lite'
import { createSnapshotStore, type ReadableStore } from '#shared/snapshot-store.ts'
import type { ApiClient } from '#ui/state/api/api-client.ts'
import type { PullRequestDetails } from '#ui/conversation/markdown/links.ts'
import type { ConversationSelection } from './message-image-fetchers.ts'

export type LookUpPullRequest = (url: string) => PullRequestDetails | null

/** What was read so lately counts as new. */
const freshMs = 20_000

export interface PullRequestLookup extends ReadableStore<LookUpPullRequest> {
  /** Something may have happened to them. */
  refresh(): void
}

/**
 * What is known of the pull requests that a conversation links to. They are asked for when the first link looks one up.
 * Whenever there is news, there is another function to look them up with, so that the links are drawn anew.
 */
export function createPullRequestLookup(
  { sidebar }: Pick<ApiClient, 'sidebar'>,
  queryClient: QueryClient,
  { organizationId, agentId }: Omit<ConversationSelection, 'conversationId'>,
): PullRequestLookup {
  let known: ReadonlyMap<string, PullRequestDetails> = new Map()
  let isWanted = false
  const lookup = createSnapshotStore<LookUpPullRequest>(() => {
    if (!isWanted) void read()
    return null
  })
  async function read() {
    isWanted = true
    try {
      const { items } = await queryClient.fetchQuery({
        staleTime: freshMs,
        queryKey: ['pull-requests', organizationId, agentId],
        queryFn: ({ signal }) => sidebar.pullRequests({ organizationId, agentId, signal }),
      })
      // Most conversations link to none.
      const { readPullRequests } = await import('./read-pull-requests.ts')
      const details = readPullRequests(items)
      if (dequal([...details], [...known])) return
      known = details
      lookup.set((url) => details.get(url) ?? null)
    } catch {
      // The links stay as they are.
    }
  }
  return {
    getSnapshot: lookup.getSnapshot,
    subscribe: lookup.subscribe,
    refresh() {
      if (isWanted) void read()
    },
  }
}
