import type { ConversationMessage } from '#shared/records/message.ts'
import { isBlank } from '#shared/checks.ts'
import type { ActivityRow, ConversationRow } from '../cache/rows.ts'
import { latestReply } from '../conversation/cached-record.ts'
import { isActiveStatus } from '../conversation/runs.ts'
import type { ConversationRecord } from '../conversation/types.ts'

/** Which replies of an agent's main conversation are new to the person. */

const maxKnownIds = 128

const recent = (ids: readonly string[]): readonly string[] => ids.slice(-maxKnownIds)

const isReply = ({ role, text }: ConversationMessage): boolean => role === 'assistant' && !isBlank(text)

/** The agent writes on by itself, without a word from the person. */
export function isAtWork({ has_active_run, run, pending_question, messages }: ConversationRecord): boolean {
  const isAsking = pending_question != null || messages.at(-1)?.parts?.some(({ type }) => type === 'interaction')
  return !isAsking && (has_active_run || isActiveStatus(run?.status))
}

export interface ActivityStep {
  readonly notify: boolean
  readonly value: ActivityRow
}

/** What the cached conversation changes about the record; null when that is nothing. */
export function nextActivityRecord(
  record: ActivityRow | undefined,
  entry: Pick<ConversationRow, 'agentId' | 'value'>,
  view: { readonly initial: boolean; readonly foreground: boolean; readonly notifications: boolean },
): ActivityStep | null {
  const latestId = latestReply(entry.value)?.id ?? null
  if (!record) {
    const value = {
      id: entry.agentId,
      latestMessageId: latestId,
      readMessageId: latestId,
      notifiedMessageId: latestId,
      deliveredMessageId: null,
      knownMessageIds: recent(entry.value.messages.filter(isReply).map(({ id }) => id)),
      knownNoticeIds: recent(noticesOf(entry).map(({ key }) => key)),
    }
    return { notify: false, value }
  }
  if (view.initial) return null
  if (latestId === record.latestMessageId) {
    if (!view.foreground || latestId === record.readMessageId) return null
    return { notify: false, value: { ...record, readMessageId: latestId } }
  }
  if (latestId === null || record.knownMessageIds.includes(latestId)) return null
  // An answer may come in several messages. Its last one is announced.
  if (!view.foreground && isAtWork(entry.value)) return null
  const notify = !view.foreground && view.notifications
  return {
    notify,
    value: {
      ...record,
      latestMessageId: latestId,
      readMessageId: view.foreground ? latestId : record.readMessageId,
      notifiedMessageId: notify ? latestId : record.notifiedMessageId,
      knownMessageIds: recent([...record.knownMessageIds, latestId]),
    },
  }
}

export interface StoppedRunNotice {
  readonly key: string
  readonly body: string
}

const noticesOf = ({ value }: Pick<ConversationRow, 'value'>): readonly StoppedRunNotice[] =>
  (value.stopped_runs ?? []).map(({ id, message }) => ({ key: `stopped:${id}`, body: message }))

/** The runs that stopped since the record was last looked at; null when there are none. */
export function stoppedRunNotices(
  record: Pick<ActivityRow, 'knownNoticeIds'>,
  entry: Pick<ConversationRow, 'value'>,
  view: { readonly foreground: boolean; readonly notifications: boolean },
): { readonly known: readonly string[]; readonly notify: readonly StoppedRunNotice[] } | null {
  const fresh = noticesOf(entry).filter(({ key }) => !record.knownNoticeIds.includes(key))
  if (fresh.length === 0) return null
  return {
    known: recent([...record.knownNoticeIds, ...fresh.map(({ key }) => key)]),
    notify: view.foreground || !view.notifications ? [] : fresh,
  }
}
