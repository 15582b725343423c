import { type FormEvent, useRef, useState } from 'react'
import { errorText } from '#shared/api-error.ts'
import { isBlank } from '#shared/checks.ts'
import { AgentAvatar } from '#ui/base/avatars/agent-avatar.tsx'
import { lateComponent } from '#ui/base/common/late-component.tsx'
import { useHeldText } from '#ui/base/common/use-held-text.ts'
import { Button } from '#ui/base/kit/button.tsx'
import { Field } from '#ui/base/kit/field.tsx'
import { Input } from '#ui/base/kit/input.tsx'
import { SettingsRow, SettingsSection } from '#ui/base/kit/settings-layout.tsx'
import { Text } from '#ui/base/kit/text.tsx'
import { refreshAgent } from '../panel/refresh-agent.ts'
import { usePanelAgent } from '../panel/use-panel-agent.ts'

const AvatarDialog = lateComponent(async () => (await import('./avatar/avatar-dialog.tsx')).AvatarDialog, {
  isRare: true,
})

export function ProfileSettings() {
  return (
    <SettingsSection title="Profile">
      <AgentNameSetting />
      <AvatarSetting />
    </SettingsSection>
  )
}

function AvatarSetting() {
  const { agent } = usePanelAgent()
  const [isChanging, setIsChanging] = useState(false)
  return (
    <SettingsRow title="Avatar" leading={<AgentAvatar agent={agent} className="size-10" />}>
      <Button variant="outline" size="compact" disabled={!agent.can_manage} onClick={() => setIsChanging(true)}>
        Change
      </Button>
      {isChanging && <AvatarDialog fallback={null} onClose={() => setIsChanging(false)} />}
    </SettingsRow>
  )
}

function AgentNameSetting() {
  const { agent } = usePanelAgent()
  const [isRenaming, setIsRenaming] = useState(false)
  const renameButton = useRef<HTMLButtonElement>(null)
  const canRename = agent.can_manage && agent.sharing_version !== undefined
  if (isRenaming && canRename) {
    return (
      <RenameForm
        onClose={() => {
          setIsRenaming(false)
          requestAnimationFrame(() => renameButton.current?.focus())
        }}
      />
    )
  }
  return (
    <>
      <SettingsRow title="Name" description={<span className="wrap-anywhere">{agent.name}</span>}>
        {canRename && (
          <Button ref={renameButton} variant="outline" size="compact" onClick={() => setIsRenaming(true)}>
            Rename
          </Button>
        )}
      </SettingsRow>
      {agent.can_manage === false && (
        <Text as="p" size="sm" tone="muted">
          Only this agent’s managers can rename it.
        </Text>
      )}
    </>
  )
}

function RenameForm({ onClose }: { onClose: () => void }) {
  const { api, data, call, agent } = usePanelAgent()
  const { text, pending, error, held } = useHeldText<number>(
    {
      saved() {
        const current = data.agents.get(call.agentId)?.value
        return current?.sharing_version === undefined
          ? undefined
          : { text: current.name, version: current.sharing_version }
      },
      refresh: () => refreshAgent(data, call.agentId),
      async write({ text: name, version }) {
        await api.agents.rename({ ...call, name, expectedVersion: version })
        // The name is saved, whether or not the rest of the window can be told of it now.
        await refreshAgent(data, call.agentId).catch(() => undefined)
      },
    },
    agent.name,
  )
  const name = text ?? agent.name

  async function submit(event: FormEvent) {
    event.preventDefault()
    if (isBlank(name)) return
    held.setText(name.trim())
    if (name.trim() === agent.name || (await held.save())) onClose()
  }

  return (
    <form
      onSubmit={(event) => void submit(event)}
      onKeyDown={(event) => {
        if (event.key !== 'Escape' || pending) return
        event.preventDefault()
        onClose()
      }}
      className="flex flex-col gap-3"
    >
      <Field label="Name" error={error ? errorText(error, 'Could not rename the agent.') : undefined}>
        <Input
          autoFocus
          required
          maxLength={255}
          value={name}
          readOnly={pending}
          onFocus={(event) => event.currentTarget.select()}
          onValueChange={held.setText}
        />
      </Field>
      <div className="flex justify-end gap-2">
        <Button variant="ghost" size="compact" disabled={pending} onClick={onClose}>
          Cancel
        </Button>
        <Button type="submit" variant="primary" size="compact" busy={pending} disabled={isBlank(name)}>
          {pending ? 'Saving…' : 'Save'}
        </Button>
      </div>
    </form>
  )
}
