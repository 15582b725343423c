import type { CacheContext } from './context.ts'
import { imageAddress } from './images.ts'
import { whenRefused } from './pages.ts'
import { createServerRows } from './server-collection.ts'
import type { ImageRow, TeamAppsValue, ValueRow } from './rows.ts'
import type { ServerCollection } from './types.ts'

/** One page of the apps that the team's agents have built. A failure is a value, so that each page shows its own. */
export function createTeamApps(
  context: CacheContext,
  cursor: string | null | undefined,
): ServerCollection<ValueRow<TeamAppsValue>> {
  const { api, organizationId } = context
  return createServerRows<ValueRow<TeamAppsValue>>(context, {
    id: `team-apps:${cursor ?? 'newest'}`,
    queryKey: ['team-apps', organizationId, cursor ?? null],
    staleTime: 30_000,
    async load() {
      const value = await api.teamApps({ organizationId, cursor }).then(
        ({ items, next_cursor: nextCursor }): TeamAppsValue => ({ items, nextCursor }),
        (): TeamAppsValue => ({ error: 'Apps could not be loaded. Try again.' }),
      )
      return [{ id: 'page', value }]
    },
  }).collection
}

export function createTeamAppIcon(context: CacheContext, siteId: string, iconUrl: string): ServerCollection<ImageRow> {
  const { api, organizationId } = context
  return createServerRows<ImageRow>(context, {
    id: `team-app-icon:${iconUrl}`,
    queryKey: ['team-app-icon', organizationId, iconUrl],
    staleTime: Infinity,
    load: () =>
      whenRefused([401, 403, 404], [], async () => {
        const icon = await api.teamAppIcon({ organizationId, siteId })
        return icon.type === 'image/webp' ? [{ id: 'icon', url: imageAddress(await icon.bytes()) }] : []
      }),
  }).collection
}
