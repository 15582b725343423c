import { type ComponentType, createElement } from 'react'
import { lateCode } from '#ui/base/common/late-code.ts'
import { LoadingView } from './loading-view.tsx'
import type { InspectorViewKey } from '../panel/views.ts'

function loaded(load: () => Promise<ComponentType>): ComponentType {
  const useView = lateCode(async () => ({ View: await load() }), { isRare: true })
  return function PanelView() {
    const code = useView(true)
    return createElement(code?.View ?? LoadingView)
  }
}

/**
 * The views of the side panel, each loaded on demand. A view takes no properties: it finds everything through
 * `usePanelHost`, and the panel gives it its frame.
 */
export const panelViews: Readonly<Record<InspectorViewKey, ComponentType>> = {
  threads: loaded(async () => (await import('../threads/list/threads-view.tsx')).AgentThreads),
  automations: loaded(async () => (await import('../workflows/panel/automations-view.tsx')).AutomationsView),
  library: loaded(async () => (await import('../settings/library/library-view.tsx')).AgentLibrary),
  screen: loaded(async () => (await import('../computer/views/computer-panel.tsx')).AgentScreen),
  processes: loaded(async () => (await import('../computer/views/computer-panel.tsx')).AgentProcesses),
  usage: loaded(async () => (await import('../settings/usage/usage-view.tsx')).AgentUsage),
  setup: loaded(async () => (await import('../settings/setup-overview.tsx')).SetupOverview),
  profile: loaded(async () => (await import('../settings/profile.tsx')).ProfileSettings),
  avatar: loaded(async () => (await import('../settings/avatar/avatar-form.tsx')).AvatarForm),
  instructions: loaded(async () => (await import('../settings/instructions.tsx')).InstructionsSettings),
  sharing: loaded(async () => (await import('../settings/sharing/sharing-settings.tsx')).SharingSettings),
  skills: loaded(async () => (await import('../settings/skills.tsx')).SkillsSettings),
  apps: loaded(async () => (await import('../integrations/apps/apps-settings.tsx')).AppsSettings),
  slack: loaded(async () => (await import('../integrations/slack/slack-settings.tsx')).SlackSettingsView),
  email: loaded(async () => (await import('../integrations/email/email-settings.tsx')).EmailSettings),
  repositories: loaded(
    async () => (await import('../settings/repositories/repositories-settings.tsx')).RepositoriesSettings,
  ),
  secrets: loaded(async () => (await import('../settings/computer/secrets-settings.tsx')).SecretsSettings),
  model: loaded(async () => (await import('../models/model-settings.tsx')).ModelSettings),
  runtime: loaded(async () => (await import('../settings/computer/computer-settings.tsx')).ComputerSettings),
  relay: loaded(async () => (await import('../relay/messages/relay-view.tsx')).RelayControl),
}
