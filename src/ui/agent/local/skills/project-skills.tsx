import { type LocalConversationRecord, readLocalCommand } from '#shared/local-agents/records.ts'
import { listOf } from '#shared/readers.ts'
import { useRecordControl } from '#ui/base/common/record-control.ts'
import { EmptyState } from '#ui/base/kit/empty-state.tsx'
import { SettingsList, SettingsSection } from '#ui/base/kit/settings-layout.tsx'
import { FailureText, Text } from '#ui/base/kit/text.tsx'
import { ask, type LocalAgentClient } from '#ui/state/local-agents/client.ts'

export interface ProjectSkillsProps {
  client: LocalAgentClient
  conversation: LocalConversationRecord | null
}

/** What the project and the runtime teach a conversation. */
export const ProjectSkills = ({ client, conversation }: ProjectSkillsProps) =>
  conversation ? (
    <ProjectSkillsList key={conversation.id} client={client} conversation={conversation} />
  ) : (
    <Text as="p" size="sm" tone="muted">
      Start a conversation to see its project skills.
    </Text>
  )

interface ProjectSkillsListProps {
  client: LocalAgentClient
  conversation: LocalConversationRecord
}

function ProjectSkillsList({ client, conversation: { id, runtime } }: ProjectSkillsListProps) {
  const { data: commands, error } = useRecordControl(
    () => ask(client, 'commands', { threadId: id }, listOf(readLocalCommand)),
    'The project skills could not be read.',
  )
  if (error) return <FailureText>{error}</FailureText>
  if (!commands) {
    return (
      <Text as="p" role="status" size="sm" tone="muted">
        Finding project skills…
      </Text>
    )
  }
  const isClaude = runtime.kind === 'claude'
  const skills = isClaude ? commands : commands.filter(({ source }) => source === 'skill')
  if (skills.length === 0) {
    return (
      <EmptyState
        title="No project skills found"
        description="Skills installed for this project and runtime appear here."
      />
    )
  }
  return (
    <SettingsSection title={isClaude ? 'Commands and skills' : 'Project skills'}>
      <SettingsList as="ul">
        {skills.map(({ name, display_name, description }) => (
          <div key={name} className="flex flex-col gap-0.5">
            <Text weight="medium" breakWords>
              {display_name || name}
            </Text>
            {description && (
              <Text size="sm" tone="muted" breakWords>
                {description}
              </Text>
            )}
          </div>
        ))}
      </SettingsList>
    </SettingsSection>
  )
}
