import type { ReactNode } from 'react'
import { Avatar } from '#ui/base/kit/avatar.tsx'
import { iconRegistry } from '#ui/base/kit/icons/registry.ts'
import type { ThreadExecution } from '#ui/state/conversation/types.ts'
import { sandboxIdentity } from '../model/sandbox-labels.ts'
import type { AgentIdentity } from './transcript-context.ts'

const sandboxAvatar = <Avatar fallbackIcon={iconRegistry.Container} size="sm" />

interface Answerer {
  agent: AgentIdentity | null | undefined
  workingAvatar: ReactNode
}

/** Who is shown as answering. In a sandbox that is the model at work there, not the agent. */
export function answererOf({
  agent,
  workingAvatar,
  execution,
  modelLabel,
}: Answerer & { execution: ThreadExecution | null | undefined; modelLabel: string | null | undefined }): Answerer {
  if (execution?.kind !== 'sandbox') return { agent, workingAvatar }
  const { name, title } = sandboxIdentity(execution, modelLabel)
  return {
    agent: {
      name: name ?? agent?.name ?? 'Sandbox',
      avatar: agent?.avatar ?? sandboxAvatar,
      title: title || undefined,
    },
    workingAvatar: workingAvatar ?? sandboxAvatar,
  }
}
