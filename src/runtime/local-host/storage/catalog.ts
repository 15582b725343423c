import { existsSync, renameSync } from 'node:fs'
import type { DatabaseSync, SQLTagStore } from 'node:sqlite'
import { openPrivateDatabase, openRepaired } from '#machine/private-database.ts'

/** What each version of the file has added, the first one first. */
const versions = [
  `
  CREATE TABLE agents (
    id TEXT PRIMARY KEY,
    name TEXT NOT NULL,
    folder TEXT NOT NULL,
    runtime TEXT NOT NULL,
    instructions TEXT NOT NULL,
    position INTEGER
  ) STRICT;

  CREATE TABLE conversations (
    number INTEGER PRIMARY KEY AUTOINCREMENT,
    id TEXT NOT NULL UNIQUE,
    agent TEXT NOT NULL REFERENCES agents ON DELETE CASCADE,
    name TEXT NOT NULL,
    folder TEXT NOT NULL,
    runtime TEXT NOT NULL,
    instructions TEXT NOT NULL,
    draft TEXT NOT NULL,
    attachments TEXT NOT NULL DEFAULT '[]',
    imported TEXT NOT NULL DEFAULT '[]',
    inbox INTEGER NOT NULL DEFAULT 0
  ) STRICT;
  CREATE INDEX conversations_of_agent ON conversations (agent);

  CREATE TABLE turns (
    position INTEGER PRIMARY KEY AUTOINCREMENT,
    id TEXT NOT NULL UNIQUE,
    conversation TEXT NOT NULL REFERENCES conversations (id) ON DELETE CASCADE,
    text TEXT NOT NULL,
    attachments TEXT NOT NULL,
    status TEXT NOT NULL
  ) STRICT;
  CREATE INDEX turns_of_conversation ON turns (conversation, position);
  CREATE INDEX unfinished_turns ON turns (conversation) WHERE status IN ('queued', 'running');

  CREATE TABLE events (
    cursor INTEGER PRIMARY KEY AUTOINCREMENT,
    conversation TEXT NOT NULL,
    turn TEXT NOT NULL REFERENCES turns (id) ON DELETE CASCADE,
    kind TEXT NOT NULL,
    content TEXT NOT NULL
  ) STRICT;
  CREATE INDEX events_of_conversation ON events (conversation, cursor);
  CREATE INDEX events_of_turn ON events (turn, cursor);

  CREATE TABLE assets (
    id TEXT PRIMARY KEY,
    name TEXT NOT NULL,
    bytes INTEGER NOT NULL,
    importedAt INTEGER NOT NULL
  ) STRICT;

  CREATE TABLE connections (
    id TEXT PRIMARY KEY,
    mode TEXT NOT NULL,
    endpoint TEXT NOT NULL,
    model TEXT NOT NULL,
    vision INTEGER NOT NULL,
    scope TEXT
  ) STRICT;

  CREATE TABLE settings (name TEXT PRIMARY KEY, value TEXT NOT NULL) STRICT;
  `,
  // The names under which the runtime itself keeps a conversation and its turns.
  `
  ALTER TABLE conversations ADD COLUMN native TEXT;
  ALTER TABLE turns ADD COLUMN native TEXT;
  `,
  `
  CREATE TABLE routines (
    id TEXT PRIMARY KEY,
    conversation TEXT NOT NULL REFERENCES conversations (id) ON DELETE CASCADE,
    text TEXT NOT NULL,
    intervalMinutes INTEGER NOT NULL,
    enabled INTEGER NOT NULL,
    missed INTEGER NOT NULL,
    nextAt INTEGER NOT NULL,
    lastAt INTEGER,
    lastTurn TEXT
  ) STRICT;
  CREATE INDEX routines_of_conversation ON routines (conversation);

  CREATE TABLE serverSignIns (server TEXT PRIMARY KEY, sealed BLOB NOT NULL) STRICT;
  `,
  // Who else writes into a conversation of a cloud agent.
  'ALTER TABLE conversations ADD COLUMN relay TEXT',
]

const unfinished = "FROM turns WHERE status IN ('queued', 'running')"

/** What every start reads, and where it writes. With damage elsewhere, only what lies there is out of reach. */
const needed = `
  SELECT * FROM agents;
  SELECT id, agent, name FROM conversations;
  SELECT * FROM settings;
  SELECT * FROM routines;
  SELECT * ${unfinished};
  SELECT max(cursor) FROM events;
  SELECT * FROM events WHERE turn IN (SELECT id ${unfinished});
  SELECT cursor FROM events WHERE conversation IN (SELECT conversation ${unfinished});
`

function initialize(database: DatabaseSync): void {
  const found = database.prepare('PRAGMA user_version').get()!.user_version as number
  if (found > versions.length) throw new Error('A newer version has written these Local agents')
  if (found < versions.length) {
    for (const addition of versions.slice(found)) database.exec(addition)
    database.exec(`PRAGMA user_version = ${versions.length}`)
  }
  database.exec(needed)
}

/** The one file in which the host keeps everything that a killed process must leave behind. */
export interface Catalog {
  readonly sql: SQLTagStore
  /** All of it holds or nothing, and from then on also over a power cut. */
  change<T>(steps: () => T): T
  /** The same without waiting for the disk: a power cut may take the last moments with it, a killed process takes none. */
  append<T>(steps: () => T): T
  close(): void
}

/** The file stays locked as long as it is open. Fails as busy when another process has it. */
export async function openCatalog(path: string, patienceMs: number): Promise<Catalog> {
  const { database, close } = await openPrivateDatabase(path, initialize, patienceMs)
  // A reply is written many times a second, which would otherwise wait for the disk each time.
  database.exec('PRAGMA journal_mode = WAL; PRAGMA foreign_keys = ON')

  function inTransaction<T>(steps: () => T): T {
    database.exec('BEGIN IMMEDIATE')
    try {
      const result = steps()
      database.exec('COMMIT')
      return result
    } catch (error) {
      if (database.isTransaction) database.exec('ROLLBACK')
      throw error
    }
  }

  return {
    sql: database.createTagStore(100),
    change(steps) {
      database.exec('PRAGMA synchronous = FULL')
      return inTransaction(steps)
    },
    append(steps) {
      database.exec('PRAGMA synchronous = NORMAL')
      return inTransaction(steps)
    },
    close,
  }
}

/** Puts a new file in the place of a damaged one, which stays beside it. */
export async function replaceDamagedCatalog(path: string, patienceMs: number): Promise<void> {
  const open = (prepare: (database: DatabaseSync) => void) => openPrivateDatabase(path, prepare, 0)
  const whole = await openRepaired(
    path,
    patienceMs,
    () => open(initialize),
    () => {
      const aside = `${path}.damaged-${new Date().toISOString().replaceAll(':', '-')}`
      // The file itself goes last: a new one would take over what an old one has left beside it.
      for (const part of ['-wal', '-shm', '-journal', '']) {
        if (existsSync(path + part)) renameSync(path + part, aside + part)
      }
      return open((database) => {
        initialize(database)
        database.prepare("INSERT INTO settings VALUES ('damagedFile', ?)").run(JSON.stringify(aside))
      })
    },
  )
  whole.close()
}

/** The disk has no room left for a change. */
export const isDiskFull = (error: unknown): boolean => {
  const { errcode, code } = (error ?? {}) as { errcode?: unknown; code?: unknown }
  return errcode === 13 || code === 'ENOSPC'
}
