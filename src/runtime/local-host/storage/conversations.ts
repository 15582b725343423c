import type {
  LocalAgentRecord,
  LocalAsset,
  LocalConversationRecord,
  LocalImportedMessage,
  LocalRuntime,
} from '#shared/local-agents/records.ts'
import type { Catalog } from './catalog.ts'

/** What the host itself needs of a conversation besides its record. */
export interface StoredConversation extends LocalConversationRecord {
  readonly draftAttachments: readonly LocalAsset[]
  readonly folder: string
  /** The agent's at the time when the conversation began. */
  readonly instructions: string
  /** What was said before its first turn, elsewhere. */
  readonly imported: readonly LocalImportedMessage[]
}

export interface NewConversation extends Omit<StoredConversation, 'draftAttachments'> {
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
}

interface ConversationRow extends RecordRow {
  readonly folder: string
  readonly instructions: string
  readonly imported: string
}

const toRecord = (row: RecordRow) => ({
  id: row.id,
  agentId: row.agent,
  name: row.name,
  runtime: JSON.parse(row.runtime) as LocalRuntime,
  draft: row.draft,
  draftAttachments: JSON.parse(row.attachments) as LocalAsset[],
})

const toConversation = (row: ConversationRow): StoredConversation => ({
  ...toRecord(row),
  folder: row.folder,
  instructions: row.instructions,
  imported: JSON.parse(row.imported) as LocalImportedMessage[],
})

export type ConversationStore = ReturnType<typeof createConversationStore>

export function createConversationStore({ sql }: Catalog) {
  return {
    /** The newest first. */
    ofAgent: (agentId: string): LocalConversationRecord[] =>
      (
        sql.all`
          SELECT id, agent, name, runtime, draft, attachments FROM conversations
          WHERE agent = ${agentId} ORDER BY number DESC` as unknown as RecordRow[]
      ).map(toRecord),

    record: (id: string): LocalConversationRecord =>
      toRecord(
        sql.get`SELECT id, agent, name, runtime, draft, attachments FROM conversations WHERE id = ${id}` as unknown as RecordRow,
      ),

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

    add({ id, agentId, name, folder, runtime, instructions, draft, imported, isInbox = false }: NewConversation): void {
      const [runtimeJson, importedJson] = [JSON.stringify(runtime), JSON.stringify(imported)]
      sql.run`
        INSERT INTO conversations (id, agent, name, folder, runtime, instructions, draft, imported, inbox)
        VALUES (${id}, ${agentId}, ${name}, ${folder}, ${runtimeJson}, ${instructions}, ${draft}, ${importedJson},
          ${Number(isInbox)})`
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
