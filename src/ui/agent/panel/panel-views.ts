import { type ComponentType, lazy } from 'react'
import type { InspectorViewKey } from './views.ts'

const loads = new Map<ComponentType, () => Promise<ComponentType>>()

function loaded(load: () => Promise<ComponentType>): ComponentType {
  const view = lazy(async () => ({ default: await load() }))
  loads.set(view, load)
  return view
}

/**
 * The views that the side panel has, each loaded when it is first shown. This is the only file that knows them all;
 * what is missing here has no tab, no chip and no row. A view takes no properties: it finds everything through
 * `usePanelHost`, and the panel gives it its frame.
 */
export const panelViews: { readonly [View in InspectorViewKey]?: ComponentType } = {
  automations: loaded(async () => (await import('../workflows/panel/automations-view.tsx')).AutomationsView),
  library: loaded(async () => (await import('../settings/library/library-view.tsx')).AgentLibrary),
  screen: loaded(async () => (await import('../computer/views/computer-panel.tsx')).AgentScreen),
  processes: loaded(async () => (await import('../computer/views/computer-panel.tsx')).AgentProcesses),
  usage: loaded(async () => (await import('../settings/usage/usage-view.tsx')).AgentUsage),
  setup: loaded(async () => (await import('../settings/setup-overview.tsx')).SetupOverview),
  profile: loaded(async () => (await import('../settings/profile.tsx')).ProfileSettings),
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
  relay: loaded(async () => (await import('../settings/relay/relay-view.tsx')).RelayControl),
}

/**
 * Fetches the code of views while the page has nothing else to do, so that they open at once. Whoever opens one whose
 * code did not come tries again, and tells of a failure.
 */
export async function preparePanelViews(
  signal: AbortSignal,
  views = Object.keys(panelViews) as InspectorViewKey[],
): Promise<void> {
  for (const view of views) {
    await new Promise((resolve) => requestIdleCallback(resolve))
    if (signal.aborted) return
    const load = loads.get(panelViews[view]!)
    await load?.().catch(() => undefined)
  }
}
