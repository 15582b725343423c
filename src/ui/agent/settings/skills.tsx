import { useId } from 'react'
import { useAction } from '#ui/base/common/use-action.ts'
import { Callout } from '#ui/base/kit/callout.tsx'
import { EmptyState } from '#ui/base/kit/empty-state.tsx'
import { Icon } from '#ui/base/kit/icon.tsx'
import { MagicWand, TriangleAlert } from '#ui/base/kit/icons/registry.ts'
import { SettingsList } from '#ui/base/kit/settings-layout.tsx'
import { Switch } from '#ui/base/kit/switch.tsx'
import { Text } from '#ui/base/kit/text.tsx'
import type { Skill } from '#ui/state/api/records.ts'
import { useLoadState, useRow } from '#ui/state/cache/use-collection.ts'
import { usePanelHost } from '../panel/panel-host.ts'
import { LoadFailure } from '../panel/load-failure.tsx'

/** The skills that are installed on an agent. */
export function SkillsSettings() {
  const { data, agent } = usePanelHost()
  const inspector = data.inspector(agent.id)
  const value = useRow(inspector.skills, agent.id)?.value
  const state = useLoadState(inspector.skills)
  const { pending, error, run } = useAction()
  const toggle = async (name: string, enabled: boolean) => {
    const isSaved = await run(() => inspector.updateSkill(name, enabled), 'Could not update skills.')
    // Somebody else may have changed the skills, and the next try needs to know how.
    if (!isSaved) void inspector.skills.utils.refetch()
  }
  return (
    <section aria-label="Skills" className="flex flex-col gap-3">
      {error && <Callout tone="danger" description={error} />}
      {!error && state === 'failed' && (
        <LoadFailure error="Could not load skills." onRetry={() => void inspector.skills.utils.refetch()} />
      )}
      {!value && state === 'loading' && (
        <Text as="p" role="status" tone="muted">
          Loading skills…
        </Text>
      )}
      {value && !value.can_manage && (
        <Text as="p" tone="muted">
          You can view skills. Managing them requires permission to edit this agent.
        </Text>
      )}
      {value?.skills.length === 0 && <EmptyState icon={MagicWand} title="No skills are installed for this agent." />}
      {value && value.skills.length > 0 && (
        <SettingsList as="ul" density="compact">
          {value.skills.map((skill) => (
            <SkillRow
              key={skill.name}
              skill={skill}
              disabled={pending || !value.can_manage || !skill.can_configure}
              onToggle={(enabled) => void toggle(skill.name, enabled)}
            />
          ))}
        </SettingsList>
      )}
    </section>
  )
}

interface SkillRowProps {
  skill: Skill
  disabled: boolean
  onToggle: (enabled: boolean) => void
}

function SkillRow({ skill, disabled, onToggle }: SkillRowProps) {
  const id = useId()
  const description = skill.description?.replaceAll(/\bOpenClaw browser tool\b/g, 'browser tool')
  return (
    <div className="flex items-start gap-3">
      <div className="flex min-w-0 flex-1 flex-col gap-0.5">
        <label htmlFor={id} className="font-medium wrap-anywhere">
          {skill.name}
        </label>
        {description && (
          <Text as="p" size="sm" tone="muted" lines={2} title={description}>
            {description}
          </Text>
        )}
        {skill.available === false && (
          <Text as="p" size="sm" tone="warning" className="flex items-center gap-1">
            <Icon icon={TriangleAlert} size="xs" />
            Can’t run on this agent
          </Text>
        )}
        {!skill.can_configure && (
          <Text as="p" size="sm" tone="subtle">
            Built-in skill
          </Text>
        )}
      </div>
      <Switch tone="neutral" id={id} checked={skill.enabled ?? false} disabled={disabled} onCheckedChange={onToggle} />
    </div>
  )
}
