import { nullOr } from '#shared/readers.ts'
import { mergeById } from '../api/merge-by-id.ts'
import { appConnectionsPage } from '../api/record-readers.ts'
import type { AppConnectionsPage } from '../api/records.ts'
import type { CacheContext } from './context.ts'
import { readPages, whenRefused } from './pages.ts'
import { valueRow } from './row-readers.ts'
import { createServerRows } from './server-collection.ts'
import type { ValueRow } from './rows.ts'
import type { ServerCollection } from './types.ts'

/** The organization's apps. */
export function createStore(context: CacheContext): ServerCollection<ValueRow<AppConnectionsPage | null>> {
  const { api, organizationId } = context
  return createServerRows<ValueRow<AppConnectionsPage | null>>(context, {
    id: 'store',
    queryKey: ['store', organizationId],
    stored: { version: 1, read: valueRow(nullOr(appConnectionsPage)) },
    refetchInterval: 30_000,
    async load() {
      const value = await whenRefused([403, 404], null, async () => {
        const read = (cursor?: string) => api.store.list({ organizationId, cursor })
        const { pages, last } = await readPages('Store', read, (page) => page.pagination?.next)
        const catalog = pages.flatMap((page) => page.catalog).map((entry) => [entry.toolkit, entry] as const)
        return {
          ...last,
          connections: mergeById(...pages.map((page) => page.connections)),
          catalog: [...new Map(catalog).values()],
        }
      })
      return [{ id: 'store', value }]
    },
  }).collection
}
