import { mainConversation } from '#shared/keys.ts'
import { keepIfSame } from '../conversation/lists.ts'
import type { PendingInput } from '../delivery/types.ts'
import type { WorkspaceSnapshot } from './types.ts'

/** A workspace of which nothing is known. */
export const emptyWorkspace: WorkspaceSnapshot = {
  session: { state: 'signed_out' },
  me: null,
  organizationId: null,
  data: null,
  page: null,
  conversationId: mainConversation,
  conversation: null,
  text: '',
  attachments: [],
  modelPolicy: undefined,
  speed: undefined,
  pending: false,
  pendingOperation: false,
  sending: false,
  held: null,
  error: null,
  stale: false,
  starting: false,
  planRejection: null,
  loadingOlder: false,
  olderError: null,
  usage: null,
  deletionCleanupPending: false,
  deletionCleanupError: null,
  creating: false,
  localCreation: false,
  localAgentsEnabled: false,
  localAgentId: null,
  localSurface: false,
  hostedCodex: null,
  storeOpen: false,
  missionControlOpen: false,
  appsOpen: false,
  seeksRequest: false,
  canGoBack: false,
  canGoForward: false,
}

/** The screens of which only one is open at a time. */
export const closedScreens = { storeOpen: false, missionControlOpen: false, appsOpen: false } as const

/** What the snapshot takes from the controller's own state. */
export interface SnapshotFacts {
  readonly agentId: string | null
  readonly held: PendingInput | null
  readonly isDelivering: boolean
  readonly canGoBack: boolean
  readonly canGoForward: boolean
}

const isScreenOpen = ({ storeOpen, missionControlOpen, appsOpen }: WorkspaceSnapshot): boolean =>
  storeOpen || missionControlOpen || appsOpen

const noAttachments: WorkspaceSnapshot['attachments'] = []

const composerOf = (input: PendingInput): NonNullable<WorkspaceSnapshot['held']> => ({
  text: input.composerText ?? input.text,
  attachments: input.attachments ?? noAttachments,
})

/** Brings the fields that follow from others in line with them. */
export function settleSnapshot(given: WorkspaceSnapshot, facts: SnapshotFacts): WorkspaceSnapshot {
  const { agentId, held, isDelivering, canGoBack, canGoForward } = facts
  const snapshot = given.localAgentsEnabled ? given : { ...given, localAgentId: null, localCreation: false }
  const { creating, localAgentId, hostedCodex } = snapshot
  const isCovered = creating || isScreenOpen(snapshot)
  const isHostedCodexShown =
    snapshot.localAgentsEnabled &&
    localAgentId === null &&
    !isCovered &&
    hostedCodex !== null &&
    hostedCodex.orletId === agentId &&
    hostedCodex.conversationId === snapshot.conversationId
  return {
    ...snapshot,
    localSurface: creating ? snapshot.localCreation : localAgentId !== null && !isScreenOpen(snapshot),
    hostedCodex: isHostedCodexShown ? hostedCodex : null,
    pending: snapshot.pending || isDelivering,
    pendingOperation: held !== null,
    sending: isDelivering,
    held: held && !isDelivering ? keepIfSame(given.held, composerOf(held)) : null,
    canGoBack,
    canGoForward,
  }
}
