import { type FormEvent, useEffect, useState, useSyncExternalStore } from 'react'
import { isObject } from '#shared/checks.ts'
import { Button } from '#ui/base/kit/button.tsx'
import { Callout } from '#ui/base/kit/callout.tsx'
import { Input } from '#ui/base/kit/input.tsx'
import { SettingsList, SettingsSection } from '#ui/base/kit/settings-layout.tsx'
import { Text } from '#ui/base/kit/text.tsx'
import type { RepositoryChoice } from '#ui/state/api/records.ts'
import { usePanelHost } from '../../panel/panel-host.ts'
import { BranchCheck } from './branch-check.tsx'
import { createRepositoryControl, type RepositoryControl, type RepositoryState } from './repository-control.ts'

const maxRepositories = 20

/** What the agent may work on. */
export function RepositoriesSettings() {
  const { data, agent } = usePanelHost()
  const [control] = useState(() => {
    const inspector = data.inspector(agent.id)
    return createRepositoryControl({
      read: inspector.readRepositories,
      save: inspector.updateRepositories,
      stored: inspector.restoreRepositories,
    })
  })
  useEffect(() => {
    void control.resume()
    return control.dispose
  }, [control])
  const state = useSyncExternalStore(control.subscribe, control.getSnapshot)
  const { data: access, loading, pending, fresh, error } = state
  const isIdle = !loading && !pending
  return (
    <div className="flex flex-col gap-6">
      <SettingsSection
        title="Work repositories"
        action={
          isIdle &&
          (error || !fresh) && (
            <Button variant="ghost" size="compact" flush="end" onClick={() => void control.reload()}>
              Reload saved access
            </Button>
          )
        }
      >
        {error && <Callout tone="danger" description={error} />}
        {access?.repository_choices_error && <Callout tone="warning" description={access.repository_choices_error} />}
        {!access && loading && (
          <Text as="p" role="status" tone="muted">
            Loading repositories…
          </Text>
        )}
        {access && !access.can_manage && (
          <Text as="p" tone="muted">
            Only the agent owner and managers can change repository access.
          </Text>
        )}
        {access && state.draft.length === 0 && (
          <Text as="p" tone="muted">
            This agent has no repositories yet.
          </Text>
        )}
        {access &&
          state.draft.map(({ repository_id }) => (
            <GrantedRepository key={repository_id} id={repository_id} state={state} control={control} />
          ))}
        {(state.fieldErrors?.work_repositories || state.dirty || pending || state.saved) && (
          <SaveStatus state={state} control={control} />
        )}
      </SettingsSection>
      {access?.can_manage && <AddRepository state={state} control={control} />}
    </div>
  )
}

interface PartProps {
  state: RepositoryState
  control: RepositoryControl
}

function SaveStatus({ state: { fieldErrors, dirty, pending, saved }, control }: PartProps) {
  const problems = fieldErrors?.work_repositories
  return (
    <div className="flex min-h-control-sm items-center gap-3">
      <Text as="p" role="status" size="sm" tone={problems ? 'danger' : 'muted'} breakWords className="flex-1">
        {problems?.join(' ') ?? (pending ? 'Saving…' : saved ? 'Repository access saved.' : 'Not saved yet.')}
      </Text>
      {dirty && !pending && (
        <Button variant="outline" size="compact" onClick={() => void control.save()}>
          Retry
        </Button>
      )}
    </div>
  )
}

const nameOf = (choice: RepositoryChoice | undefined) => choice?.name || choice?.slug

function GrantedRepository({ id, state, control }: PartProps & { id: string }) {
  const choice = state.choices.find((one) => one.id === id)
  const name = nameOf(choice) ?? 'Unavailable repository'
  const environment = state.data?.environments?.[id]
  const remove = () => {
    control.change(state.draft.filter(({ repository_id }) => repository_id !== id))
    void control.save()
  }
  return (
    <div className="flex flex-col gap-2">
      <div className="flex min-h-control-sm items-center gap-3">
        <Text weight="medium" truncate title={name} className="flex-1">
          {name}
        </Text>
        {state.data?.can_manage && (
          <Button
            variant="ghost"
            size="compact"
            flush="end"
            aria-label={`Remove ${name}`}
            disabled={state.pending || state.loading || !state.fresh}
            onClick={remove}
          >
            Remove
          </Button>
        )}
      </div>
      {choice?.available === false && (
        <Text as="p" size="sm" tone="warning">
          This repository is unavailable. Remove it to revoke the saved grant.
        </Text>
      )}
      {isObject(environment) && environment.can_check_branch === true && <BranchCheck repositoryId={id} />}
    </div>
  )
}

function AddRepository({ state, control }: PartProps) {
  const [search, setSearch] = useState('')
  const granted = new Set(state.draft.map(({ repository_id }) => repository_id))
  const offered = state.results.filter(({ id }) => !granted.has(id))
  const isFull = state.draft.length >= maxRepositories
  const isBusy = state.pending || state.loading
  const add = (id: string) => {
    control.change([...state.draft, { repository_id: id }])
    void control.save()
  }
  return (
    <SettingsSection title="Add a repository">
      <form
        role="search"
        onSubmit={(event: FormEvent) => {
          event.preventDefault()
          void control.search(search.trim())
        }}
        className="flex gap-2"
      >
        <Input
          type="search"
          aria-label="Add a repository"
          placeholder="Search by name or owner/repo"
          maxLength={200}
          value={search}
          readOnly={isBusy}
          onValueChange={setSearch}
          className="min-w-0 flex-1 [&::-webkit-search-cancel-button]:hidden"
        />
        <Button type="submit" disabled={isBusy} focusableWhenDisabled>
          Search
        </Button>
      </form>
      {isFull && (
        <Text as="p" tone="muted">
          An agent can have up to 20 repositories.
        </Text>
      )}
      {offered.length > 0 && (
        <SettingsList as="ul" density="compact" aria-label="Available repositories">
          {offered.map((choice) => (
            <div key={choice.id} className="flex min-h-control-sm items-center gap-3">
              <Text truncate title={nameOf(choice)} className="flex-1">
                {nameOf(choice) ?? 'Unnamed repository'}
              </Text>
              <Button
                variant="outline"
                size="compact"
                aria-label={`Add ${nameOf(choice) ?? 'repository'}`}
                disabled={isBusy || !state.fresh || !choice.available || isFull}
                onClick={() => add(choice.id)}
              >
                Add
              </Button>
            </div>
          ))}
        </SettingsList>
      )}
      {!isBusy && state.fresh && offered.length === 0 && !isFull && (
        <Text as="p" tone="muted">
          No other repository was found.
        </Text>
      )}
      {state.data?.repository_choices_truncated && (
        <Text as="p" size="sm" tone="muted">
          Search to find more repositories.
        </Text>
      )}
    </SettingsSection>
  )
}
