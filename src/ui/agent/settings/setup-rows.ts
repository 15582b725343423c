import { counted } from '#ui/base/common/counted.ts'
import type { AgentDetail, AppConnectionsPage, SkillsValue } from '#ui/state/api/records.ts'

const firstLine = (text: string) => text.trim().split('\n', 1)[0]!

export const instructionsState = (instructions: string): string => firstLine(instructions) || 'None yet'

export function sharingState({ sharing_fixed, visibility }: AgentDetail): string {
  if (sharing_fixed) return 'Shared with Project'
  return visibility === 'organization' ? 'My team' : 'Just me'
}

export function skillsState({ skills }: SkillsValue): string {
  const enabled = skills.filter((skill) => skill.enabled)
  return skills.length === 0 ? 'None installed' : `${enabled.length} of ${skills.length} on`
}

export const repositoriesState = (count: number): string =>
  count === 0 ? 'None' : counted(count, 'repository', 'repositories')

function total(counts: unknown): number {
  const numbers = Object.values(counts ?? {}).filter((count) => typeof count === 'number')
  return numbers.reduce((sum, count) => sum + count, 0)
}

/** What the list says of the agent's apps. */
export function integrationsSetupSummary(
  page: Pick<AppConnectionsPage, 'connected_counts' | 'pending_counts'> | null | undefined,
) {
  const connected = total(page?.connected_counts)
  return {
    state: connected > 0 ? `${connected} connected` : 'None connected',
    attention: total(page?.pending_counts) > 0 ? 'Finish sign-in' : null,
  }
}
