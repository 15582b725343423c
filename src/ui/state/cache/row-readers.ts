import { isObject, type JsonObject } from '#shared/checks.ts'
import { conversationKey, readConversationKey } from '#shared/keys.ts'
import {
  anything,
  either,
  filledText,
  flag,
  listOf,
  number,
  object,
  oneOf,
  or,
  orEmpty,
  orFalse,
  orNull,
  present,
  type Reader,
  recordOf,
  text,
} from '#shared/readers.ts'
import type { ReadCardSpec } from '#shared/records/message-part.ts'
import type { Attachment, AttachmentDraft, InlineAttachment } from '../api/attachments.ts'
import { conversationRecord } from '../api/conversation-record.ts'
import { agentsPage, agentSummary, controlOperation, me } from '../api/record-readers.ts'
import { joinParagraphs } from '../conversation/messages.ts'
import type {
  BrowserContext,
  BrowserContextTab,
  ModelPolicy,
  ModelSelection,
  PendingInput,
  RunReceipt,
} from '../delivery/types.ts'
import { selectionRow } from './local-tables.ts'
import type * as Rows from './rows.ts'

/*
 * The checks of the stored rows. What is there may be years old, written by another version, or damaged. A row that is
 * refused stays away from the screen; the file keeps it until something takes its place.
 */

/** `read` gets the id too, from which some rows can restore what they lost. */
export const valueRow =
  <T>(read: (value: unknown, id: string) => T | undefined): Reader<Rows.ValueRow<T>> =>
  (row) => {
    const id = isObject(row) ? text(row.id) : undefined
    if (id === undefined) return undefined
    const value = read((row as JsonObject).value, id)
    return value === undefined ? undefined : { ...(row as JsonObject), id, value }
  }

export const agentRow: Reader<Rows.AgentRow> = (row) => {
  const read = valueRow(agentSummary)(row)
  const { position } = (row ?? {}) as JsonObject
  return read && { ...read, position: or(number, Infinity)(position), mainDraftId: conversationKey(read.id) }
}

/** Cards were looked at when they came, and a full check would hold the first frame up. */
const storedCard: ReadCardSpec = (_, spec) => (isObject(spec) ? (spec as unknown as ReturnType<ReadCardSpec>) : null)
const storedRecord = conversationRecord(storedCard)

/** Without its messages the conversation still opens, with its draft, and is read anew. */
const conversationRow: Reader<Rows.ConversationRow> = (row) => {
  const place = isObject(row) ? readConversationKey(row.id) : null
  if (!place) return undefined
  const { value, observedAt } = row as JsonObject
  const record = isObject(value) ? value : {}
  const read = storedRecord({
    ...record,
    conversation_id: place.conversationId,
    messages: Array.isArray(record.messages) ? record.messages : [],
  })
  return (
    read && {
      ...(row as Rows.ConversationRow),
      agentId: place.agentId,
      value: read,
      observedAt: or(number, 0)(observedAt),
    }
  )
}

/* Drafts hold the only copy of what the person wrote, so every text that can be found in them is kept. */

const uploadedAttachment = recordOf<AttachmentDraft>(
  {
    id: filledText,
    fileName: text,
    mimeType: text,
    byteSize: number,
    status: oneOf('uploading', 'ready', 'failed'),
  },
  { attachmentId: text, error: text, file: () => undefined },
)
const inlineAttachment = recordOf<InlineAttachment>({ fileName: text, mimeType: text, content: text }, {})
const attachments = listOf<Attachment>(either(uploadedAttachment, inlineAttachment))

const modelPolicy: Reader<ModelPolicy> = either(
  recordOf<{ readonly mode: 'platform_default' }>({ mode: oneOf('platform_default') }, {}),
  recordOf<ModelSelection>({ provider: text, model: text }, { reasoning: text }),
)
const speed = oneOf('regular', 'fast', 'ultrafast')

const browserTab = recordOf<BrowserContextTab>(
  { location: oneOf('local', 'remote'), title: text },
  { url: text, target_id: text },
)

const pendingInput = recordOf<PendingInput>(
  { organizationId: filledText, agentId: filledText, conversationId: filledText, text, key: filledText },
  {
    attachments,
    modelPolicy,
    speed,
    requesterUserId: text,
    requesterMembershipId: text,
    browserContext: recordOf<BrowserContext>(
      { view: oneOf('local', 'remote', 'desktop'), tabs: orEmpty(browserTab) },
      { active_tab: browserTab },
    ),
    baseline: listOf(text),
    startedAt: number,
    composerText: text,
  },
)

const runReceipt = recordOf<RunReceipt>(
  { conversation_id: text, status: text, run_id: filledText },
  { delivery_status: text, error: text, code: text },
)

const localThreadDraft = recordOf<Rows.LocalThreadDraft>(
  {
    text: or(text, ''),
    intent: orNull(recordOf<Rows.LocalThreadIntent>({ key: filledText, action: text, arguments: or(object, {}) }, {})),
    receipt: orNull(controlOperation),
    error: orNull(text),
    busy: orFalse,
  },
  {},
)

const draftMembers = recordOf<Omit<Rows.DraftRecord, 'id' | 'agentId' | 'conversationId'>>(
  { text: or(text, '') },
  {
    attachments,
    modelPolicy,
    speed,
    operation: pendingInput,
    receipt: runReceipt,
    acceptedAt: number,
    localThread: localThreadDraft,
  },
)

const draftRecord: Reader<Rows.DraftRecord> = (row) => {
  const place = isObject(row) ? readConversationKey(row.id) : null
  const draft = draftMembers(row)
  if (!place || !draft) return undefined
  const { id, operation } = row as JsonObject & { readonly id: string }
  // A message that cannot be sent again as it was goes back to where it was written.
  const lost = !draft.operation && isObject(operation) ? text(operation.text) : undefined
  return { ...draft, id, ...place, ...(lost && { text: joinParagraphs([lost, draft.text]) }) }
}

const ids = orEmpty(text)
const agentId = filledText

export const localRowReaders = {
  pages: valueRow((value) => agentsPage()(value)),
  conversations: conversationRow,
  accounts: valueRow(me),
  selections: selectionRow,
  drafts: draftRecord,
  activity: recordOf<Rows.ActivityRow>(
    {
      id: text,
      latestMessageId: orNull(text),
      readMessageId: orNull(text),
      notifiedMessageId: orNull(text),
      deliveredMessageId: orNull(text),
      knownMessageIds: ids,
      knownNoticeIds: ids,
    },
    {},
  ),
  preferences: recordOf<Rows.PreferencesRow>({ id: text, notificationsEnabled: flag }, {}),
  creationDrafts: recordOf<Rows.CreationDraftRow>(
    {
      id: text,
      name: or(text, ''),
      operation: orNull(
        recordOf<Rows.PendingCreation>(
          { key: filledText, name: text, visibility: text, connectionGrants: ids },
          { namesakeIds: ids },
        ),
      ),
      createdAgentId: orNull(text),
    },
    { visibility: text, connectionGrants: listOf(text) },
  ),
  workspaces: recordOf<Rows.WorkspaceViewRow>(
    {
      id: text,
      agentId,
      value: recordOf<Rows.WorkspaceView>(
        {},
        {
          section: present,
          frame: text,
          computer: present,
          subagents: present,
          transcript: present,
          inspected: present,
        },
      ),
    },
    {},
  ),
  activityThreads: recordOf<Rows.ActivityThreadsRow>({ id: text, agentId, rows: listOf(object) }, {}),
  activityPullRequests: recordOf<Rows.ActivityPullRequestsRow>({ id: text, page: anything }, {}),
  computeViews: recordOf<Rows.ComputeViewRow>({ id: text }, { creation: object, choices: object }),
  // Without its version the text is refused as outdated when it is saved, which shows it beside the newer one.
  instructionsDrafts: recordOf<Rows.InstructionsDraftRow>({ id: text, text, expectedVersion: or(text, '') }, {}),
  storeDrafts: valueRow(anything),
  unfinished: valueRow(anything),
  panelWidths: recordOf<Rows.PanelWidthsRow>({ id: text }, { navigation: number, inspector: number, browser: number }),
  browserRecents: recordOf<Rows.BrowserRecentsRow>(
    { id: text, entries: listOf(recordOf<Rows.BrowserRecent>({ url: text, title: text, visitedAt: number }, {})) },
    {},
  ),
  remoteBrowserTabs: recordOf<Rows.RemoteBrowserTabsRow>(
    { id: text, tabs: listOf(recordOf<Rows.RemoteBrowserTab>({ targetId: filledText, title: text }, {})) },
    {},
  ),
  avatarKeys: recordOf<Rows.AvatarKeyRow>({ id: text, agentId }, {}),
}
