import type { NewAgent } from '#shared/records/new-agent.ts'
import type { RepositoryGrant } from '#shared/records/repository-grant.ts'

/** "Read and write · All except the default branch" */
export function repositoryAccess({ permission, exclude_default_branch, write_branches }: RepositoryGrant): string {
  if (permission === 'read') return 'Read only'
  const branches = exclude_default_branch
    ? 'All except the default branch'
    : write_branches.join(', ') || 'All branches'
  return `Read and write · ${branches}`
}

function modelOf(policy: NewAgent['configuration']['model_policy']): string {
  if (!('model' in policy)) return 'Platform default'
  return `${policy.provider} / ${policy.model}${policy.reasoning ? ` · ${policy.reasoning}` : ''}`
}

/** Everything that a new agent would begin with. */
export function AgentCreationSettings({
  settings: { name, slug, configuration, connections, repositories, apps },
}: {
  settings: NewAgent
}) {
  const rows: readonly (readonly [string, string])[] = [
    ['Name', name],
    ['Handle', slug ? `@${slug}` : 'Automatic'],
    ['Model', modelOf(configuration.model_policy)],
    ['Instructions', configuration.instructions],
    ...connections.map((connection) => ['Connected account', `${connection.name} · ${connection.toolkit}`] as const),
    ...repositories.map((grant) => ['Repository access', `${grant.name} · ${repositoryAccess(grant)}`] as const),
    ...apps.map((app) => ['Team app', `${app.title} · ${app.name}`] as const),
  ]
  return (
    <>
      <h4>Agent settings</h4>
      <dl className="request-settings">
        {rows.map(([term, value], index) => (
          <div key={index}>
            <dt>{term}</dt>
            <dd>{value}</dd>
          </div>
        ))}
      </dl>
    </>
  )
}
