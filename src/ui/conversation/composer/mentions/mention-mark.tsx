import { createContext, type ReactNode, use } from 'react'
import type { MentionedAgent, MentionedIntegration } from '#ui/state/api/clients/inputs.ts'
import { AgentAvatar } from '#ui/base/avatars/agent-avatar.tsx'
import { Icon } from '#ui/base/kit/icon.tsx'
import { Github, PlugSocket, Slack } from '#ui/base/kit/icons/registry.ts'

/** Whoever or whatever a message can mention. */
export type MentionRecord = MentionedAgent | MentionedIntegration

export type RenderAgentAvatar = (agent: MentionedAgent, sizeClass: string) => ReactNode

const AvatarContext = createContext<RenderAgentAvatar>((agent, sizeClass) => (
  <AgentAvatar agent={agent} className={sizeClass} />
))

export const MentionAvatars = AvatarContext.Provider

const logos = new Map([
  ['github', Github],
  ['slack', Slack],
])

export function MentionMark({ record, sizeClass }: { record: MentionRecord; sizeClass: string }) {
  const renderAvatar = use(AvatarContext)
  if (!('toolkit' in record)) return renderAvatar(record, sizeClass)
  return <Icon icon={logos.get(record.toolkit) ?? PlugSocket} className={sizeClass} />
}
