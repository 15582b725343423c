import { join } from 'node:path'
import type { LocalProfile } from '#machine/local-agents/profile.ts'
import { createConnectionStore } from './inference/connections.ts'
import { createOpenClawRuntime } from './openclaw/runtime.ts'
import { createAgentStore } from './storage/agents.ts'
import { createAssetStore } from './storage/assets.ts'
import type { Catalog } from './storage/catalog.ts'
import { createConversationStore } from './storage/conversations.ts'
import { createSettingsStore } from './storage/settings.ts'
import { createTurnStore } from './storage/turns.ts'
import type { AgentRuntime } from './turns/agent-runtime.ts'
import { createTurnRunner } from './turns/runner.ts'

export type Host = ReturnType<typeof createHost>

const missingRuntime: AgentRuntime = { run: async () => ({ status: 'failed' }) }

/** Everything that the host keeps and runs, without the way in. */
export function createHost(catalog: Catalog, profile: LocalProfile) {
  const agents = createAgentStore(catalog)
  const conversations = createConversationStore(catalog)
  const turns = createTurnStore(catalog)
  const settings = createSettingsStore(catalog)
  const assets = createAssetStore(catalog, join(profile.directory, 'assets'))
  const connections = createConnectionStore(catalog)
  const runtimes = {
    openclaw: createOpenClawRuntime({ agents, connections, turns, assets }),
    codex: missingRuntime,
    claude: missingRuntime,
  }
  const runner = createTurnRunner({ catalog, turns, conversations, runtimes })
  return { catalog, agents, conversations, turns, settings, assets, connections, runner }
}

/** What an earlier process left: its running turns have ended with it, and nobody asks a model twice. */
export function endForsakenTurns({ catalog, turns }: Host): void {
  catalog.change(() => {
    for (const turn of turns.withStatus('running')) turns.setState(turn, { status: 'interrupted' })
  })
}

/** Messages that were taken and never begun still get their answer. */
export function resumeQueuedTurns({ turns, runner }: Host): void {
  for (const threadId of new Set(turns.withStatus('queued').map((turn) => turn.threadId))) runner.advance(threadId)
}
