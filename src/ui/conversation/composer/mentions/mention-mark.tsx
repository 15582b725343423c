import { createContext, type ReactNode, use } from 'react'
import type { MentionedAgent, MentionedIntegration } from '#ui/state/api/clients/inputs.ts'
import { AgentAvatar } from '#ui/base/avatars/agent-avatar.tsx'
import { Icon } from '#ui/base/kit/icon.tsx'
import { PlugSocket } from '#ui/base/kit/icons/registry.ts'
import { IntegrationProviderLogo } from '../../integrations/provider-logo.tsx'

/** Whoever or whatever a message can mention. */
export type MentionRecord = MentionedAgent | MentionedIntegration

export type RenderAgentAvatar = (agent: MentionedAgent, sizeClass: string) => ReactNode

const AvatarContext = createContext<RenderAgentAvatar>((agent, sizeClass) => (
  <AgentAvatar agent={agent} className={sizeClass} />
))

export const MentionAvatars = AvatarContext.Provider

export function MentionMark({ record, sizeClass }: { record: MentionRecord; sizeClass: string }) {
  const renderAvatar = use(AvatarContext)
  if (!('toolkit' in record)) return renderAvatar(record, sizeClass)
  return (
    <IntegrationProviderLogo
      toolkit={record.toolkit}
      size="xs"
      className={sizeClass}
      fallback={<Icon icon={PlugSocket} className={sizeClass} />}
    />
  )
}
