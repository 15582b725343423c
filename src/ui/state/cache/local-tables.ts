import type { CacheMode } from '#shared/cache-protocol.ts'
import { conversationKey, mainConversation } from '#shared/keys.ts'
import { filledText, or, orNull, recordOf, text } from '#shared/readers.ts'
import type { Row, SelectionRow } from './rows.ts'

export const schemaVersion = 1

/** The ids are those of the cache file. Only what the service can send again may be dropped with an old schema. */
export const localTables = {
  pages: ['pages', 'sync-present'],
  conversations: ['conversations', 'sync-present'],
  accounts: ['accounts', 'sync-present'],
  selections: ['selections', 'sync-absent'],
  drafts: ['drafts', 'sync-absent'],
  activity: ['activity', 'sync-absent'],
  preferences: ['preferences', 'sync-absent'],
  creationDrafts: ['creation-drafts', 'sync-absent'],
  workspaces: ['workspace-views', 'sync-absent'],
  activityThreads: ['activity-threads', 'sync-present'],
  activityPullRequests: ['activity-pull-requests', 'sync-present'],
  computeViews: ['compute-views', 'sync-absent'],
  instructionsDrafts: ['instruction-drafts', 'sync-absent'],
  storeDrafts: ['store-drafts', 'sync-absent'],
  unfinished: ['unfinished', 'sync-absent'],
  panelWidths: ['panel-widths', 'sync-absent'],
  browserRecents: ['browser-recents', 'sync-absent'],
  remoteBrowserTabs: ['remote-browser-tabs', 'sync-absent'],
  avatarKeys: ['avatar-keys', 'sync-absent'],
} satisfies Readonly<Record<string, readonly [id: string, mode: CacheMode]>>

export type LocalTable = keyof typeof localTables

export const agentsTable = ['agents', 'sync-present'] as const

/** The cached page without an agent, and the query that reads it. */
export const rosterPage = 'roster'

/** Checked here, because the first reads already follow the selection. */
export const selectionRow = recordOf<SelectionRow>(
  { id: text, agentId: orNull(filledText), conversationId: or(filledText, mainConversation) },
  { draftId: text },
)

type Open = (table: LocalTable | 'agents', ids?: readonly string[]) => Promise<readonly Row[]>

const notOpenedWhole: readonly string[] = ['pages', 'conversations', 'selections', 'avatarKeys']

/** Of pages and conversations, which grow with every agent, only those that the person saw last. */
async function openShown(open: Open): Promise<void> {
  const selections = (await open('selections')).map(selectionRow).filter((row) => row !== undefined)
  const agentId = selections.find(({ id }) => id === 'workspace')?.agentId
  const conversationId = selections.find(({ id }) => id === agentId)?.conversationId ?? mainConversation
  await Promise.all([
    open('pages', [rosterPage, ...(agentId ? [agentId] : [])]),
    open('conversations', agentId ? [conversationKey(agentId, conversationId)] : []),
  ])
}

/** Opens what the first frame of a workspace needs. */
export async function openLastView(open: Open): Promise<void> {
  const others = (Object.keys(localTables) as LocalTable[]).filter((table) => !notOpenedWhole.includes(table))
  await Promise.all([openShown(open), open('agents'), ...others.map((table) => open(table))])
}
