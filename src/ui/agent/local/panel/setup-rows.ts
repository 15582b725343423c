import type { LocalAgentRecord } from '#shared/local-agents/records.ts'
import { localRuntimeNames } from '#ui/state/local-agents/runtimes.ts'
import type { SetupRowInfo, SetupRows } from '../../panel/setup-list.tsx'
import { type SetupView, setupViews } from '../../panel/setup-views.ts'
import { lockedSetup } from './locked-features.ts'

const titles: { readonly [View in SetupView]?: string } = { profile: 'Settings', runtime: 'Cloud computer' }

export const localSetupTitle = (view: SetupView): string =>
  view === 'profile' ? 'Agent settings' : (titles[view] ?? setupViews[view].title)

/** What Setup lists for an agent of this computer. */
export function localSetupRows({ runtime, instructions }: LocalAgentRecord): SetupRows {
  const runtimeName = localRuntimeNames[runtime.kind]
  const locked = Object.keys(lockedSetup).map((view): [string, SetupRowInfo] => [
    view,
    { locked: true, title: localSetupTitle(view as SetupView) },
  ])
  return {
    ...(Object.fromEntries(locked) as SetupRows),
    profile: { title: 'Settings', state: runtimeName },
    instructions: { state: instructions.trim().split('\n', 1)[0] || 'None yet' },
    skills: { state: 'Project skills' },
    apps: { state: 'OpenClaw MCP' },
    model: { state: runtime.model || runtimeName },
  }
}
