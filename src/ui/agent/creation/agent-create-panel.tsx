import {
  type FormEvent,
  type KeyboardEvent,
  type ReactNode,
  useEffect,
  useId,
  useRef,
  useState,
  useSyncExternalStore,
} from 'react'
import { isBlank } from '#shared/checks.ts'
import { AgentAvatar } from '#ui/base/avatars/agent-avatar.tsx'
import { Button, IconButton } from '#ui/base/kit/button.tsx'
import { Callout } from '#ui/base/kit/callout.tsx'
import { mergeClassNames } from '#ui/base/kit/core/merge-class-names.ts'
import { Field } from '#ui/base/kit/field.tsx'
import { X } from '#ui/base/kit/icons/registry.ts'
import { Input } from '#ui/base/kit/input.tsx'
import { ScrollArea } from '#ui/base/kit/scroll-area.tsx'
import { Text } from '#ui/base/kit/text.tsx'
import type { WorkspaceCache } from '#ui/state/cache/types.ts'
import { useRoster } from '#ui/state/cache/use-collection.ts'
import { useShell, useWorkspace } from '#ui/state/workspace-context.ts'
import { canCreateAgents } from './can-create.ts'
import { type Audience, type CreationState, type CreationStore, creationStoreOf } from './creation-store.ts'
import { IntegrationChoice } from './integration-choice.tsx'

/** Stands for the agent that is not there yet. */
const unborn = { id: 'new', avatar: { shape: 'star' } }

type Place = Audience | 'local'

interface AudienceOption {
  readonly value: Place
  readonly title: string
  readonly description: string
}

const audiences: readonly AudienceOption[] = [
  {
    value: 'private',
    title: 'Just me',
    description: 'Only you can use this Orlet. It can use every app account you’ve connected.',
  },
  {
    value: 'organization',
    title: 'My team',
    description:
      'Everyone here can chat with this Orlet, use its computer and change its settings. It uses only the apps you pick.',
  },
]

/** Where agents can live on this computer too, the first two need shorter names. */
const allAudiences: readonly AudienceOption[] = [
  { ...audiences[0]!, title: 'Private' },
  { ...audiences[1]!, title: 'Team' },
  {
    value: 'local',
    title: 'Local',
    description: 'Runs on this computer. Only available in Desktop on this device.',
  },
]

/** What the form for an agent of this computer shares with the one for hosted agents. */
export interface LocalFormParts {
  readonly name: string
  readonly onNameChange: (name: string) => void
  readonly audience: ReactNode
}

/** Offers agents that live on this computer. */
export interface LocalOffer {
  readonly isSelected: boolean
  readonly hasAgents: boolean
  select(isSelected: boolean): void
  renderForm(parts: LocalFormParts): ReactNode
}

export interface AgentCreatePanelProps {
  local?: LocalOffer | undefined
  onClose: () => void
  /** The agent is there, and its conversation open. */
  onOpened: () => void
}

/** The screen on which a person creates an agent. */
export function AgentCreatePanel(props: AgentCreatePanelProps) {
  const data = useShell((snapshot) => snapshot.data)
  const organizationId = useShell((snapshot) => snapshot.organizationId)
  if (!data || organizationId === null) return null
  return <CreatePanel key={organizationId} data={data} organizationId={organizationId} {...props} />
}

interface CreatePanelProps extends AgentCreatePanelProps {
  data: WorkspaceCache
  organizationId: string
}

function CreatePanel({ data, organizationId, local, onClose, onOpened }: CreatePanelProps) {
  const { workspace, api } = useWorkspace()
  const store = creationStoreOf({ cache: data, organizationId, api, workspace })
  const state = useSyncExternalStore(store.subscribe, store.getSnapshot)
  const isFirst = useRoster(data).length === 0 && !local?.hasAgents
  const isCreated = state.createdAgentId !== null
  /** Both forms share one name, unless a hosted agent waits for its answer under it. */
  const [localName, setLocalName] = useState<string | null>(null)
  const ownName = localName ?? (state.pending || state.operation ? '' : null)
  const submit = async () => {
    if (await store.submit()) onOpened()
  }
  const [hasMoved, setHasMoved] = useState(false)
  const choose = (place: Place) => {
    // Another form comes, with a choice of its own.
    setHasMoved((place === 'local') !== local?.isSelected)
    local?.select(place === 'local')
    if (place !== 'local') store.update({ visibility: place })
  }
  // Nothing is lost: what was written is there again the next time.
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.key !== 'Escape' || event.defaultPrevented) return
    event.preventDefault()
    onClose()
  }
  return (
    <section
      aria-label="New Orlet"
      onKeyDown={onKeyDown}
      className="relative my-2 me-2 flex min-w-0 flex-1 flex-col overflow-hidden rounded-xl border border-sheet-edge bg-bg"
    >
      <div className="desktop-drag flex h-14 shrink-0 items-center justify-end px-3">
        <IconButton icon={X} size="compact" label="Close" onClick={onClose} />
      </div>
      <ScrollArea
        fade="end"
        autoHide
        className="flex-1"
        contentClassName="mx-auto flex w-[min(100%-3rem,30rem)] flex-col gap-6 pt-4 pb-10"
      >
        <header className="flex flex-col items-center gap-2 text-center">
          <AgentAvatar agent={unborn} unlit={!isCreated} className="mb-1 size-14" />
          <Text as="h1" size="title" weight="semibold" className="tracking-ui-tight">
            {isFirst ? 'Create your first Orlet' : 'Light another Orlet'}
          </Text>
          <Text as="p" tone="muted" className="text-balance">
            {isFirst && !local
              ? 'Orlets are always-on agents. Name yours, choose who it works for, then tell it what to do in chat.'
              : 'Name it, choose who it works for, then tell it what to do in chat.'}
          </Text>
        </header>
        {isCreated ? (
          <Result state={state} onSubmit={submit} />
        ) : local?.isSelected ? (
          local.renderForm({
            name: ownName ?? state.name,
            onNameChange: ownName === null ? (name) => store.update({ name }) : setLocalName,
            audience: (
              <AudienceChoice
                value="local"
                options={allAudiences}
                isLocked={false}
                takesFocus={hasMoved}
                onChange={choose}
              />
            ),
          })
        ) : (
          <CreateForm {...{ state, store, organizationId }} onSubmit={submit}>
            {(value, isLocked) => (
              <AudienceChoice
                value={value}
                options={local ? allAudiences : audiences}
                isLocked={isLocked}
                takesFocus={hasMoved}
                onChange={choose}
              />
            )}
          </CreateForm>
        )}
      </ScrollArea>
    </section>
  )
}

interface PartProps {
  state: CreationState
  onSubmit: () => Promise<void>
}

function Result({ state: { error, pending }, onSubmit }: PartProps) {
  return (
    <div className="flex flex-col items-center gap-4">
      <Text as="p" role="status">
        Your Orlet is lit.
      </Text>
      {error && <Callout tone="danger" description={error} />}
      <Button variant="primary" busy={pending} onClick={() => void onSubmit()}>
        {pending ? 'Opening…' : 'Open Orlet'}
      </Button>
    </div>
  )
}

interface CreateFormProps extends PartProps {
  store: CreationStore
  organizationId: string
  /** Draws the choice of who can use it. */
  children: (value: Audience, isLocked: boolean) => ReactNode
}

/** The button stands at the end of the form, and what came of it above. */
const showNotice = (notice: Element | null) => notice?.scrollIntoView({ block: 'nearest' })

function CreateForm({ state, store, organizationId, onSubmit, children }: CreateFormProps) {
  const { name, visibility, connectionGrants, operation, canStartOver, pending, error, fieldErrors } = state
  const canCreate = useShell(canCreateAgents)
  const isLocked = pending || operation !== null
  const nameField = useRef<HTMLInputElement>(null)
  const { name: nameErrors, ...otherErrors } = fieldErrors ?? {}
  // What has no field of its own here is said above them all.
  const notice = nameErrors ? Object.values(otherErrors).flat().join(' ') : error
  useEffect(() => {
    if (nameErrors) nameField.current?.focus()
  }, [nameErrors])
  return (
    <form
      onSubmit={(event: FormEvent) => {
        event.preventDefault()
        void onSubmit()
      }}
      className="flex flex-col gap-6"
    >
      {notice && (
        <div ref={showNotice}>
          <Callout tone="danger" description={notice} />
        </div>
      )}
      {operation && !pending && (
        <Callout
          tone="warning"
          role="status"
          description="We couldn’t confirm your Orlet was created. Retry to recover the same one."
          action={
            canStartOver && (
              <Button variant="outline" size="compact" onClick={store.startOver}>
                Start over
              </Button>
            )
          }
        />
      )}
      {!canCreate && <Callout description="New Orlets can’t be created in this workspace right now." />}
      <Field label="Name" error={nameErrors?.join(' ')}>
        <Input
          ref={nameField}
          autoFocus
          dir="auto"
          placeholder="Research assistant"
          maxLength={255}
          value={operation?.name ?? name}
          readOnly={isLocked}
          onValueChange={(next) => store.update({ name: next })}
        />
      </Field>
      {children(operation ? (operation.visibility as Audience) : visibility, isLocked)}
      {visibility === 'organization' && (
        <IntegrationChoice
          organizationId={organizationId}
          grants={connectionGrants}
          disabled={isLocked}
          onChange={(next) => store.update({ connectionGrants: next })}
        />
      )}
      <Button
        type="submit"
        variant="primary"
        size="lg"
        block
        busy={pending}
        disabled={!canCreate || (!operation && isBlank(name))}
      >
        {pending ? 'Lighting…' : operation ? 'Retry' : 'Light Orlet'}
      </Button>
    </form>
  )
}

interface AudienceChoiceProps {
  value: Place
  options: readonly AudienceOption[]
  isLocked: boolean
  /** The person has just chosen here. */
  takesFocus: boolean
  onChange: (value: Place) => void
}

function AudienceChoice({ value, options, isLocked, takesFocus, onChange }: AudienceChoiceProps) {
  const name = useId()
  return (
    <fieldset className="m-0 flex min-w-0 flex-col gap-2 border-0 p-0">
      <legend className="mb-1.5 p-0 text-ui-md font-medium">Who can use it</legend>
      {options.map(({ value: each, title, description }) => (
        <label
          key={each}
          className={mergeClassNames(
            'relative flex cursor-pointer flex-col gap-0.5 rounded-lg border border-line p-3 transition-colors duration-hover has-disabled:cursor-not-allowed motion-reduce:transition-none',
            'has-focus-visible:outline-2 has-focus-visible:outline-offset-2 has-focus-visible:outline-focus',
            value === each ? 'border-fg inset-ring inset-ring-fg' : 'hover:border-line-strong has-disabled:opacity-50',
          )}
        >
          <input
            type="radio"
            name={name}
            value={each}
            checked={value === each}
            autoFocus={takesFocus && value === each}
            disabled={isLocked && value !== each}
            onChange={() => onChange(each)}
            className="sr-only"
          />
          <Text weight="medium">{title}</Text>
          <Text tone="muted" className="text-pretty">
            {description}
          </Text>
        </label>
      ))}
    </fieldset>
  )
}
