import { useEffect, useState } from 'react'
import { errorText } from '#shared/api-error.ts'
import { pause } from '#shared/clock.ts'
import { useAction } from '#ui/base/common/use-action.ts'
import { Button } from '#ui/base/kit/button.tsx'
import { Callout } from '#ui/base/kit/callout.tsx'
import { Combobox, ComboboxInput, ComboboxItem, ComboboxList, ComboboxPopup } from '#ui/base/kit/combobox.tsx'
import { Text } from '#ui/base/kit/text.tsx'
import type { TeamMember } from '#ui/state/api/records.ts'
import type { ManagerChoices } from '#ui/state/api/sharing-records.ts'
import { refreshAgent } from '../../panel/refresh-agent.ts'
import { usePanelAgent } from '../../panel/use-panel-agent.ts'

const searchDelayMs = 250

/** Who may change the agent besides its owner. */
export function ManagersSetting({ canManageSharing, disabled }: { canManageSharing: boolean; disabled: boolean }) {
  const { api, data, call, agent } = usePanelAgent()
  const { pending, error, run } = useAction()
  const managers = agent.managers ?? []
  const isShared = agent.visibility === 'organization'
  const canAdd = canManageSharing && agent.can_name_managers === true
  const isBlocked = disabled || pending

  const description = () => {
    if (!isShared) return `Managers keep their access while ${agent.name} is private. Share it to name more.`
    return managers.length > 0 || !canAdd
      ? `Managers change ${agent.name}’s apps, secrets and sharing.`
      : `Add teammates who can change ${agent.name}’s apps, secrets and sharing.`
  }
  const change = (action: () => Promise<unknown>, failure: string) =>
    run(async () => {
      try {
        await action()
      } finally {
        // Also after a failure: it may have counted without an answer.
        await refreshAgent(data, agent.id)
      }
    }, failure)

  return (
    <div className="flex flex-col gap-3">
      <div>
        <Text as="p" weight="medium">
          Managers
        </Text>
        <Text as="p" tone="muted" breakWords>
          {description()}
        </Text>
      </div>
      {managers.length > 0 && (
        <ul aria-label="Managers" className="flex flex-col gap-1">
          {managers.map((manager) => (
            <li key={manager.id} className="flex min-h-control-sm items-center gap-3">
              <Text truncate title={manager.name} className="flex-1">
                {manager.name}
              </Text>
              {canManageSharing && (
                <Button
                  variant="ghost"
                  size="compact"
                  flush="end"
                  disabled={isBlocked}
                  aria-label={`Remove ${manager.name}`}
                  onClick={() =>
                    void change(
                      () => api.agents.removeManager({ ...call, userId: manager.id }),
                      'Couldn’t remove this manager.',
                    )
                  }
                >
                  Remove
                </Button>
              )}
            </li>
          ))}
        </ul>
      )}
      {canAdd && (
        <ManagerSearch
          disabled={isBlocked}
          onAdd={(member) =>
            change(() => api.agents.addManager({ ...call, userId: member.id }), 'Couldn’t add this manager.')
          }
        />
      )}
      {error && <Callout tone="danger" description={error} />}
    </div>
  )
}

function ManagerSearch({ disabled, onAdd }: { disabled: boolean; onAdd: (member: TeamMember) => Promise<boolean> }) {
  const [isOpen, setIsOpen] = useState(false)
  const [search, setSearch] = useState('')
  const { choices, error } = useManagerChoices(isOpen, search)

  const status = () => {
    if (error) return error
    if (!choices) return 'Searching your team…'
    if (choices.items.length === 0) return 'No teammates match.'
    return choices.has_more ? 'Type a name to find more teammates.' : null
  }

  return (
    <Combobox<TeamMember>
      items={choices?.items ?? []}
      filter={null}
      value={null}
      disabled={disabled}
      itemToStringLabel={({ name }) => name}
      inputValue={search}
      onInputValueChange={setSearch}
      open={isOpen}
      onOpenChange={setIsOpen}
      onValueChange={(member) => {
        if (!member) return
        setSearch('')
        void onAdd(member)
      }}
    >
      <ComboboxInput aria-label="Add a manager" placeholder="Add a manager…" />
      <ComboboxPopup>
        <ComboboxList>
          {(member: TeamMember) => (
            <ComboboxItem key={member.id} value={member}>
              {member.name}
            </ComboboxItem>
          )}
        </ComboboxList>
        {status() && (
          <Text as="p" role="status" size="sm" tone={error ? 'danger' : 'muted'} className="px-3 py-1.5">
            {status()}
          </Text>
        )}
      </ComboboxPopup>
    </Combobox>
  )
}

/** Waits for a pause in typing. Only the last search counts. */
function useManagerChoices(isOpen: boolean, search: string) {
  const { api, call } = usePanelAgent()
  const [result, setResult] = useState<{ readonly choices: ManagerChoices | null; readonly error: string | null }>({
    choices: null,
    error: null,
  })
  useEffect(() => {
    if (!isOpen) return
    const end = new AbortController()
    const find = async () => {
      setResult({ choices: null, error: null })
      if (search !== '') await pause(searchDelayMs, end.signal)
      return api.agents.managerChoices({ ...call, search: search.trim(), signal: end.signal })
    }
    find().then(
      (choices) => end.signal.aborted || setResult({ choices, error: null }),
      (error: unknown) =>
        end.signal.aborted ||
        setResult({ choices: null, error: errorText(error, 'Couldn’t search your team. Try again.') }),
    )
    return () => end.abort()
  }, [api, call, isOpen, search])
  return result
}
