import type { ReactNode } from 'react'
import type { Interaction } from '#shared/records/interaction.ts'
import type { InteractionResults } from '#shared/records/interaction-response.ts'
import { newWindow } from '../../../cards/kit/surface.tsx'
import { RequestTerms } from '../../parts/request-terms.tsx'
import { repositoryAccess } from './creation-settings.tsx'

function scenarios({
  scenario_names: names,
  scenario_count: count,
}: {
  scenario_names: string[]
  scenario_count: number
}) {
  if (names.length === 0) return null
  const more = count - names.length
  return [...names, ...(more > 0 ? [`${more} more`] : [])].map((name, index) => <div key={index}>{name}</div>)
}

/** What the person has to know before they answer, by the kind of request. */
export function RequestBody({ interaction }: { interaction: Interaction }): ReactNode {
  switch (interaction.kind) {
    case 'agent_create': {
      const { visibility, connections, apps } = interaction.payload.new_agent
      const accounts = [...connections.map(({ name }) => name), ...apps.map(({ title }) => title)]
      return (
        <div className="card-muted">
          <p>
            {visibility === 'private'
              ? 'Private · only you can reach it. It can also use your own connected accounts.'
              : 'Shared · your organization can reach it.'}
          </p>
          {accounts.length > 0 && <p>{accounts.join(' · ')}</p>}
        </div>
      )
    }
    case 'ostrel_run': {
      const target = interaction.payload.ostrel_target
      return (
        <RequestTerms
          terms={{ Project: target.project_name, Environment: target.environment_name, Scenarios: scenarios(target) }}
        />
      )
    }
    case 'ostrel_deep_scan': {
      const { project_name, environment_name, account_name } = interaction.payload.ostrel_deep_scan
      const result = interaction.response?.result as InteractionResults['ostrel_deep_scan'] | undefined
      return (
        <>
          <RequestTerms
            terms={{
              Project: project_name,
              Environment: environment_name,
              'Test account': account_name ?? 'None · signed out',
            }}
          />
          {result && (
            <a href={result.url} {...newWindow} className="card-link card-link-plain mt-1 justify-self-start">
              Open deep scan
            </a>
          )}
        </>
      )
    }
    case 'ostrel_project_access':
      return <RequestTerms terms={{ 'Ostrel project': interaction.payload.ostrel_project.name }} />
    case 'slack_message': {
      const { channel, channel_name, thread_ts, show_sent_using } = interaction.payload.slack_message
      return (
        <RequestTerms
          terms={{
            Channel: channel_name ? `#${channel_name}` : channel,
            Posts: thread_ts && 'In a thread',
            'Sign-off': show_sent_using ? 'Sent using Quillmar' : 'None',
          }}
        />
      )
    }
    case 'repository_access': {
      const { repository } = interaction.payload
      const isLimited = repository.exclude_default_branch || repository.write_branches.length > 0
      return (
        <>
          <RequestTerms terms={{ Repository: repository.name, Access: repositoryAccess(repository) }} />
          {isLimited && <p className="card-muted">Direct Git pushes and automated merges are disabled.</p>}
        </>
      )
    }
    default:
      return null
  }
}
