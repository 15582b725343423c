import type { Catalog } from './catalog.ts'

interface HostSettings {
  /** Goes on without the application. */
  readonly background: boolean
  /** The folders that new agents may work in; none means all. */
  readonly projects: readonly string[]
  /** The file that names the MCP servers. */
  readonly mcpConfiguration: string | null
  /** Empty folders that Codex may have left behind, and that nobody had made before. */
  readonly codexTraces: readonly string[]
  /** By folder, what can be called there, as Claude Code said when it worked there last. */
  readonly claudeCommands: Readonly<Record<string, readonly string[]>>
  /** Where the file lies whose place this one took, until the person has been told. */
  readonly damagedFile: string | null
}

const initial: HostSettings = {
  background: false,
  projects: [],
  mcpConfiguration: null,
  codexTraces: [],
  claudeCommands: {},
  damagedFile: null,
}

export type SettingsStore = ReturnType<typeof createSettingsStore>

export function createSettingsStore({ sql }: Catalog) {
  return {
    get<Name extends keyof HostSettings>(name: Name): HostSettings[Name] {
      const row = sql.get`SELECT value FROM settings WHERE name = ${name}`
      return row ? (JSON.parse(row.value as string) as HostSettings[Name]) : initial[name]
    },
    set<Name extends keyof HostSettings>(name: Name, value: HostSettings[Name]): void {
      sql.run`
        INSERT INTO settings VALUES (${name}, ${JSON.stringify(value)})
        ON CONFLICT (name) DO UPDATE SET value = excluded.value`
    },
  }
}
