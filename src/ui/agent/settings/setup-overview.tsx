import { AgentAvatar } from '#ui/base/avatars/agent-avatar.tsx'
import { Text } from '#ui/base/kit/text.tsx'
import { useRow } from '#ui/state/cache/use-collection.ts'
import { usePanelHost } from '../panel/panel-host.ts'
import { type SetupRowInfo, SetupSectionList } from '../panel/setup-list.tsx'
import type { SetupView } from '../panel/setup-views.ts'
import { usePanelAgent } from '../panel/use-panel-agent.ts'
import { DangerZone } from './danger-zone.tsx'
import { channelRows } from './channel-rows.ts'
import {
  instructionsState,
  integrationsSetupSummary,
  repositoriesState,
  sharingState,
  skillsState,
} from './setup-rows.ts'

/** Everything that can be set up about an agent, with what it is now. */
export function SetupOverview() {
  const { showView } = usePanelHost()
  const { agent } = usePanelAgent()
  return (
    <>
      <div className="flex items-center gap-3 ps-0.5 pe-2 pt-1 pb-3">
        <AgentAvatar agent={agent} className="size-14 shrink-0" />
        <div className="min-w-0" dir="auto">
          <Text
            as="p"
            size="title"
            weight="semibold"
            title={agent.name}
            className="line-clamp-2 tracking-ui-tight wrap-anywhere"
          >
            {agent.name}
          </Text>
          {agent.description && (
            <Text as="p" tone="muted" lines={2} title={agent.description}>
              {agent.description}
            </Text>
          )}
        </div>
      </div>
      <SetupSectionList id={agent.id} rows={useSetupRows()} onOpen={showView}>
        <DangerZone />
      </SetupSectionList>
    </>
  )
}

/** What is not read yet has its row already, so that nothing moves when it comes. */
function useSetupRows(): { readonly [View in SetupView]?: SetupRowInfo } {
  const { data, agent } = usePanelAgent()
  const settings = useRow(data.settings(agent.id), agent.id)?.value
  const inspector = data.inspector(agent.id)
  const skills = useRow(inspector.skills, agent.id)?.value
  const repositories = useRow(inspector.repositories, agent.id)?.value
  const apps = useRow(inspector.integrations, agent.id)?.value
  // Null when the organization has none. As long as nobody knows, nothing is said of apps and channels.
  const areAppsKnown = apps !== undefined
  return {
    profile: { state: agent.name },
    ...(agent.can_manage && { avatar: {} }),
    instructions: { state: settings && instructionsState(settings.instructions) },
    sharing: { state: sharingState(agent) },
    skills: { state: skills && skillsState(skills) },
    apps: areAppsKnown ? integrationsSetupSummary(apps) : {},
    repositories: { state: repositories && repositoriesState(repositories.work_repositories.length) },
    secrets: { state: 'Environment variables' },
    ...(areAppsKnown ? channelRows(apps) : { slack: {}, email: {} }),
    runtime: { state: 'Environment and memory' },
    model: { state: 'Model, effort and plans' },
    ...(agent.local_agent_control_available && { relay: { state: 'Coding agent conversations' } }),
  }
}
