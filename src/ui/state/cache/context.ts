import type { QueryClient } from '@tanstack/query-core'
import type { ApiClient } from '../api/api-client.ts'
import type { Generations } from './generations.ts'
import type { CachePersistence } from './types.ts'

/** What the parts of one workspace cache share. */
export interface CacheContext {
  readonly api: ApiClient
  readonly organizationId: string
  readonly queryClient: QueryClient
  /** Without it, nothing outlives the page. */
  readonly persistence: CachePersistence | undefined
  readonly views: Generations
  isDisposed(): boolean
  /** Tells later whether work that begins now for the agent may still write. */
  guard(agentId: string, generation?: number): () => boolean
  /** Runs when the cache is disposed. */
  onDispose(end: () => Promise<void>): void
}
