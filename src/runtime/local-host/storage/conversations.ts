import type {
  LocalAgentRecord,
  LocalAsset,
  LocalConversationRecord,
  LocalImportedMessage,
  LocalRuntime,
} from '#shared/local-agents/records.ts'
import type { Catalog } from './catalog.ts'

/** A cloud agent writes into the same conversation, through a Codex server of this computer's device service. */
export interface RelayLink {
  readonly sourceId: string
  readonly socket: string
}

/** What the host itself needs of a conversation besides its record. */
export interface StoredConversation extends LocalConversationRecord {
  readonly draftAttachments: readonly LocalAsset[]
  readonly folder: string
  /** The agent's at the time when the conversation began. */
  readonly instructions: string
  /** What was said before its first turn, elsewhere. */
  readonly imported: readonly LocalImportedMessage[]
  /** `asked` while the device service takes it over, when nobody else may have it open. */
  readonly relay: RelayLink | 'asked' | null
}

export interface NewConversation extends Omit<StoredConversation, 'draftAttachments' | 'relay'> {
  /** Takes what people send to the agent from its colleagues' conversations. */
  readonly isInbox?: boolean
}

interface RecordRow {
  readonly id: string
  readonly agent: string
  readonly name: string
  readonly runtime: string
  readonly draft: string
  readonly attachments: string
  readonly native: string | null
  readonly relay: string | null
}

interface ConversationRow extends RecordRow {
  readonly folder: string
  readonly instructions: string
  readonly imported: string
}

const toRelay = ({ relay }: RecordRow) => (relay === null ? null : (JSON.parse(relay) as RelayLink | 'asked'))

function toRecord(row: RecordRow) {
  const relay = toRelay(row)
  return {
    id: row.id,
    agentId: row.agent,
    name: row.name,
    runtime: JSON.parse(row.runtime) as LocalRuntime,
    draft: row.draft,
    draftAttachments: JSON.parse(row.attachments) as LocalAsset[],
    ...(row.native !== null && { nativeId: row.native }),
    ...(relay !== null && relay !== 'asked' && { relaySourceId: relay.sourceId }),
  }
}

const toConversation = (row: ConversationRow): StoredConversation => ({
  ...toRecord(row),
  folder: row.folder,
  instructions: row.instructions,
  imported: JSON.parse(row.imported) as LocalImportedMessage[],
  relay: toRelay(row),
})

export type ConversationStore = ReturnType<typeof createConversationStore>

export function createConversationStore({ sql }: Catalog) {
  const record = (id: string): LocalConversationRecord =>
    toRecord(
      sql.get`
        SELECT id, agent, name, runtime, draft, attachments, native, relay FROM conversations
        WHERE id = ${id}` as unknown as RecordRow,
    )

  return {
    record,

    /** The newest first. A damaged one stands there too, and only to open it fails. */
    ofAgent: (agentId: string): LocalConversationRecord[] =>
      (
        sql.all`
          SELECT id, agent, name, runtime, '' AS draft, '[]' AS attachments, NULL AS native, NULL AS relay
          FROM conversations WHERE agent = ${agentId} ORDER BY number DESC` as unknown as RecordRow[]
      ).map((row) => {
        try {
          return record(row.id)
        } catch (error) {
          console.error(error)
          return toRecord(row)
        }
      }),

    find(id: string): StoredConversation | null {
      const row = sql.get`SELECT * FROM conversations WHERE id = ${id}` as unknown as ConversationRow | undefined
      return row ? toConversation(row) : null
    },

    /** The newest inbox that still runs as its agent does. */
    findInbox({ id, folder, runtime, instructions }: LocalAgentRecord): string | null {
      const runtimeJson = JSON.stringify(runtime)
      const row = sql.get`
        SELECT id FROM conversations
        WHERE agent = ${id} AND inbox = 1
          AND folder = ${folder} AND runtime = ${runtimeJson} AND instructions = ${instructions}
        ORDER BY number DESC LIMIT 1`
      return (row?.id as string | undefined) ?? null
    },

    add(conversation: NewConversation): void {
      const { id, agentId, name, folder, instructions, draft, nativeId = null, isInbox = false } = conversation
      const [runtime, imported] = [JSON.stringify(conversation.runtime), JSON.stringify(conversation.imported)]
      sql.run`
        INSERT INTO conversations (id, agent, name, folder, runtime, instructions, draft, imported, inbox, native)
        VALUES (${id}, ${agentId}, ${name}, ${folder}, ${runtime}, ${instructions}, ${draft}, ${imported},
          ${Number(isInbox)}, ${nativeId})`
    },

    /** Every conversation that a runtime keeps as well, by the runtime's own name for it. */
    withNativeId: (): Map<string, { readonly id: string; readonly agentId: string }> =>
      new Map(
        sql.all`SELECT native, id, agent FROM conversations WHERE native IS NOT NULL`.map((row) => [
          row.native as string,
          { id: row.id as string, agentId: row.agent as string },
        ]),
      ),

    rename(id: string, name: string): void {
      sql.run`UPDATE conversations SET name = ${name} WHERE id = ${id}`
    },

    /** Those without a name of their own are called as their agent. */
    renameAgent(agentId: string, from: string, to: string): void {
      sql.run`UPDATE conversations SET name = ${to} WHERE agent = ${agentId} AND name = ${from}`
    },

    saveNativeId(id: string, nativeId: string): void {
      sql.run`UPDATE conversations SET native = ${nativeId} WHERE id = ${id}`
    },

    saveRelay(id: string, relay: RelayLink | 'asked' | null): void {
      sql.run`UPDATE conversations SET relay = ${relay && JSON.stringify(relay)} WHERE id = ${id}`
    },

    saveDraft(id: string, draft: string, attachments: readonly LocalAsset[]): void {
      sql.run`
        UPDATE conversations SET draft = ${draft}, attachments = ${JSON.stringify(attachments)} WHERE id = ${id}`
    },

    saveRuntime(id: string, runtime: LocalRuntime): void {
      sql.run`UPDATE conversations SET runtime = ${JSON.stringify(runtime)} WHERE id = ${id}`
    },
  }
}
