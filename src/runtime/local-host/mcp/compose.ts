import type { PersonPrograms } from '../native/person-environment.ts'
import type { Catalog } from '../storage/catalog.ts'
import type { SettingsStore } from '../storage/settings.ts'
import { createMcpServers } from './servers.ts'
import { createSignInAttempts } from './sign-in-attempts.ts'
import { createSignInStore } from './sign-in-store.ts'

/** The MCP servers of this computer's agents, and the person's sign-ins there. */
export function createMcp(catalog: Catalog, settings: SettingsStore, programs: PersonPrograms) {
  const signIns = createSignInStore(catalog)
  const servers = createMcpServers(() => settings.get('mcpConfiguration'), signIns, programs)
  return { signIns, servers, attempts: createSignInAttempts(servers, signIns) }
}
