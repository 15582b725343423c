import { join } from 'node:path'
import type { LocalProfile } from '#machine/local-agents/profile.ts'
import { createClaudeProgram } from './claude/program.ts'
import { createClaudeRuntime } from './claude/runtime.ts'
import { createNativeHistoryReader } from './codex/native-history.ts'
import { createCodexProgram } from './codex/program.ts'
import { createCodexRuntime } from './codex/runtime.ts'
import { createCodexServer } from './codex/server.ts'
import { createCodexTraces } from './codex/traces.ts'
import { createConnectionStore } from './inference/connections.ts'
import { createMcp } from './mcp/compose.ts'
import type { NativePrograms } from './native/native-program.ts'
import { createPersonPrograms } from './native/person-environment.ts'
import { createComputer } from './openclaw/computer.ts'
import { createOpenClawRuntime } from './openclaw/runtime.ts'
import { createAgentStore } from './storage/agents.ts'
import { createAssetStore } from './storage/assets.ts'
import type { Catalog } from './storage/catalog.ts'
import { createConversationStore } from './storage/conversations.ts'
import { createRoutineStore } from './storage/routines.ts'
import { createSettingsStore } from './storage/settings.ts'
import { createTurnStore } from './storage/turns.ts'
import { createTurnRunner } from './turns/runner.ts'

export type Host = ReturnType<typeof createHost>

/** Everything that the host keeps and runs, without the way in. */
export function createHost(catalog: Catalog, profile: LocalProfile) {
  const settings = createSettingsStore(catalog)
  const stores = {
    catalog,
    settings,
    agents: createAgentStore(catalog),
    conversations: createConversationStore(catalog),
    turns: createTurnStore(catalog),
    assets: createAssetStore(catalog, join(profile.directory, 'assets')),
    connections: createConnectionStore(catalog),
    routines: createRoutineStore(catalog),
  }
  const programs = createPersonPrograms()
  const traces = createCodexTraces(catalog, settings)
  const codex = createCodexServer(programs, traces)
  const claude = createClaudeRuntime({ ...stores, programs })
  const mcp = createMcp(catalog, settings, programs)
  const computer = createComputer()
  const runtimes = {
    openclaw: createOpenClawRuntime({ ...stores, codex, servers: mcp.servers, computer }),
    codex: createCodexRuntime({ ...stores, programs, traces, server: codex }),
    claude,
  }
  const runner = createTurnRunner({ ...stores, runtimes })
  const nativePrograms: NativePrograms = {
    codex: createCodexProgram(programs, codex),
    claude: createClaudeProgram(programs, claude),
  }
  const nativeHistory = createNativeHistoryReader()
  return { ...stores, traces, codex, mcp, computer, runner, nativePrograms, nativeHistory }
}

/** What an earlier process left: its running turns have ended with it, and nobody asks a model twice. */
export function endForsakenTurns({ turns, runner }: Host): void {
  for (const turn of turns.unfinished('running')) runner.recover(turn)
}

/** Stops what works, and what was started for it. */
export async function closeHost({ runner, codex, mcp, nativeHistory }: Host): Promise<void> {
  await runner.stopAll()
  await Promise.all([codex.close(), mcp.servers.close(), nativeHistory.close()])
}

/** Messages that were taken and never begun still get their answer. */
export function resumeQueuedTurns({ turns, runner }: Host): void {
  for (const threadId of new Set(turns.unfinished('queued').map((turn) => turn.threadId))) runner.advance(threadId)
}
