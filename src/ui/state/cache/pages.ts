import { isApiStatus } from '#shared/api-error.ts'
import { readAllPages } from '#shared/read-all-pages.ts'
import type { ApiClient } from '../api/api-client.ts'
import type { AgentDetail, AgentsPage } from '../api/records.ts'

/** Every page of a list in order. The last one tells the state of the whole. */
export async function readPages<P>(
  name: string,
  read: (cursor: string | undefined) => Promise<P>,
  nextOf: (page: P) => string | null | undefined,
): Promise<{ readonly pages: readonly P[]; readonly first: P; readonly last: P }> {
  const pages = await readAllPages(name, async (cursor) => {
    const page = await read(cursor)
    return { items: [page], next: nextOf(page) }
  })
  return { pages, first: pages[0]!, last: pages.at(-1)! }
}

/** Answers `fallback` when the service refuses with one of the given statuses. */
export async function whenRefused<T, F>(
  statuses: readonly number[],
  fallback: F,
  read: () => Promise<T>,
): Promise<T | F> {
  try {
    return await read()
  } catch (error) {
    if (statuses.some((status) => isApiStatus(error, status))) return fallback
    throw error
  }
}

/**
 * The agents page of one agent. It also lists the other agents, which the roster keeps: one of them tells that there are
 * any. With all of them, the pages of a large organization would fill the cache. `known` stands in for a record that
 * cannot be read.
 */
export async function readAgentPage(
  api: Pick<ApiClient, 'page'>,
  organizationId: string,
  agentId: string | null,
  known: AgentDetail | null,
): Promise<AgentsPage> {
  const page = await api.page({ organizationId, agentId, known })
  return { ...page, agents: page.agents.slice(0, 1) }
}
