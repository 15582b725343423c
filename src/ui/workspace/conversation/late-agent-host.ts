import { lateComponent } from '#ui/base/common/late-component.tsx'

/** The first view does without it. */
export const AgentHost = lateComponent(async () => (await import('./agent-host.tsx')).AgentHost)
