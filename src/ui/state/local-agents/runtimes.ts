import type { LocalRuntime, LocalRuntimeKind } from '#shared/local-agents/records.ts'

export const localRuntimeNames: Readonly<Record<LocalRuntimeKind, string>> = {
  codex: 'Codex',
  claude: 'Claude Code',
  openclaw: 'OpenClaw',
}

/** Whether a conversation runs as its agent now would. An empty model is the runtime's own choice, as an absent one. */
export const isSameRuntime = (one: LocalRuntime, other: LocalRuntime): boolean =>
  one.kind === other.kind &&
  (one.model || '') === (other.model || '') &&
  (one.kind !== 'openclaw' || one.inferenceConnectionId === other.inferenceConnectionId)
