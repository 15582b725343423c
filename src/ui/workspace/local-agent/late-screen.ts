import { lateComponent } from '#ui/base/common/late-component.tsx'

/** Loaded when it is first needed, and before that as soon as there are agents that it could show. */
export const LocalAgentScreen = lateComponent(async () => (await import('./local-agent-screen.tsx')).LocalAgentScreen, {
  isRare: true,
})
