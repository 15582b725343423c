import { useState } from 'react'
import { isBlank } from '#shared/checks.ts'
import type { LocalHostInput } from '#shared/local-agents/methods.ts'
import type {
  InferenceConnection,
  LocalAgentRecord,
  LocalRuntime,
  LocalRuntimeKind,
} from '#shared/local-agents/records.ts'
import { useKeptDraft } from '#ui/base/common/kept-state.ts'

export const longestName = 120
export const longestInstructions = 8192

interface Draft {
  readonly name: string
  readonly folder: string
  readonly instructions: string
  readonly kind: LocalRuntimeKind
  readonly model: string
  /** Undefined: as the agent has it. Null: it was disconnected. */
  readonly connection?: InferenceConnection | null
}

/** Undefined while OpenClaw has nothing that serves its model. */
function runtimeOf({ kind, model, connection }: Draft, agent: LocalAgentRecord | undefined): LocalRuntime | undefined {
  if (kind !== 'openclaw') return { kind, model }
  if (connection) return { kind, inferenceConnectionId: connection.id, model: connection.model }
  return connection === undefined && agent?.runtime.kind === 'openclaw' ? agent.runtime : undefined
}

export interface AgentDraft extends Draft {
  change(change: Partial<Draft>): void
  forget(): void
  /** A connection is being made. */
  readonly isConnecting: boolean
  setIsConnecting(isConnecting: boolean): void
  /** What the host is asked to save, once that is enough. `name`: where somebody else holds it. */
  inputFor(scope: 'new' | 'all' | 'model', name?: string): LocalHostInput<'saveAgent'> | null
}

/** What the person has chosen for an agent of this computer, new or known. `keptBy`: outlives the form. */
export function useAgentDraft(agent?: LocalAgentRecord, keptBy?: object): AgentDraft {
  const { draft, change, forget } = useKeptDraft<Draft>(keptBy, 'new-agent', () => ({
    name: agent?.name ?? '',
    folder: agent?.folder ?? '',
    instructions: '',
    kind: agent?.runtime.kind ?? 'codex',
    model: agent?.runtime.model ?? '',
  }))
  const [isConnecting, setIsConnecting] = useState(false)
  return {
    ...draft,
    change,
    forget,
    isConnecting,
    setIsConnecting,
    inputFor(scope, name = draft.name) {
      const { folder, instructions } = draft
      const runtime = runtimeOf(draft, agent)
      if (!runtime || isConnecting || isBlank(name) || isBlank(folder)) return null
      if (scope === 'model') return { id: agent?.id, runtime }
      const common = { name: name.trim(), folder: folder.trim(), runtime }
      return scope === 'new' ? { ...common, instructions } : { id: agent?.id, ...common }
    },
  }
}
