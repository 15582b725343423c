import { useRef, useState } from 'react'
import { flushSync } from 'react-dom'
import { type FieldErrors, isApiStatus } from '#shared/api-error.ts'
import { useAction } from '#ui/base/common/use-action.ts'
import { counted } from '#ui/base/common/counted.ts'
import { writtenLines } from '#ui/base/common/written-lines.ts'
import { Button } from '#ui/base/kit/button.tsx'
import { Field, FieldError } from '#ui/base/kit/field.tsx'
import { Input } from '#ui/base/kit/input.tsx'
import { Text } from '#ui/base/kit/text.tsx'
import { Textarea } from '#ui/base/kit/textarea.tsx'
import type { AgentSessionPolicy } from '#ui/state/api/device-records.ts'
import type { DeviceRegistry } from '#ui/state/cache/types.ts'

import { readRegistry } from './registry.ts'
import { DeviceListGroup, DeviceListRow, Note } from './section-parts.tsx'

export interface AgentSessionsProps {
  deviceId: string
  policy: AgentSessionPolicy
  registry: DeviceRegistry
}

/** How many sessions agents may start on a computer, and which repositories they see there. */
export function AgentSessionsSection({ deviceId, policy, registry }: AgentSessionsProps) {
  const [isEditing, setIsEditing] = useState(false)
  const editButton = useRef<HTMLButtonElement>(null)
  const { max_agents: most, repositories } = policy

  function close(): void {
    flushSync(() => setIsEditing(false))
    editButton.current?.focus()
  }

  return (
    <DeviceListGroup label="Agent sessions">
      {isEditing ? (
        <AgentSessionsForm
          policy={policy}
          onSave={(next) => registry.controlSpawnPolicy(deviceId, next)}
          onReload={() => readRegistry(registry)}
          onClose={close}
        />
      ) : (
        <DeviceListRow className="items-start py-2.5">
          <div className="min-w-0 flex-1">
            <Text as="p" weight="medium">
              Agent sessions
            </Text>
            <Note>{most === 0 ? 'Unlimited sessions' : `Up to ${counted(most, 'session')}`}</Note>
            {repositories.length > 0 && <Note>{repositories.join(', ')}</Note>}
          </div>
          <Button
            ref={editButton}
            variant="outline"
            size="compact-xs"
            aria-label="Edit agent session settings"
            onClick={() => setIsEditing(true)}
          >
            Edit
          </Button>
        </DeviceListRow>
      )}
    </DeviceListGroup>
  )
}

interface AgentSessionsFormProps {
  policy: AgentSessionPolicy
  onSave: (policy: AgentSessionPolicy) => Promise<unknown>
  onReload: () => Promise<unknown>
  onClose: () => void
}

const unconfirmed = 'Could not confirm the change. Cancel to review the saved settings before trying again.'

interface Refusal {
  readonly fields: FieldErrors
  readonly general: string | null
}

function refusalOf(error: unknown): Refusal | null {
  if (!isApiStatus(error, 422)) return null
  const { errors, message } = error
  return { fields: errors ?? {}, general: errors ? (errors.version?.join(' ') ?? null) : message }
}

function AgentSessionsForm({ policy, onSave, onReload, onClose }: AgentSessionsFormProps) {
  // What somebody else changes meanwhile must not slip into what the person writes.
  const [{ version }] = useState(policy)
  const [limit, setLimit] = useState(String(policy.max_agents))
  const [repositories, setRepositories] = useState(policy.repositories.join('\n'))
  const [refusal, setRefusal] = useState<Refusal | null>(null)
  const { pending, error, run } = useAction()
  const errorOf = (field: string) => refusal?.fields[field]?.join(' ')

  async function save(): Promise<void> {
    setRefusal(null)
    let refused: Refusal | null = null
    const isSaved = await run(async () => {
      try {
        await onSave({ max_agents: Number(limit), repositories: writtenLines(repositories), version })
      } catch (failure) {
        refused = refusalOf(failure)
        if (refused) return
        await onReload().catch(() => undefined)
        throw new Error(unconfirmed)
      }
    }, unconfirmed)
    if (refused) setRefusal(refused)
    else if (isSaved) onClose()
  }

  async function cancel(): Promise<void> {
    if (pending) return
    const isKnown = await run(async () => {
      const isOutdated = refusal?.fields.version !== undefined
      if (error === null && !isOutdated) return
      await onReload().catch(() => {
        throw new Error(unconfirmed)
      })
    }, unconfirmed)
    if (isKnown) onClose()
  }

  return (
    <form
      aria-label="Agent session settings"
      className="flex flex-col gap-3 py-3"
      onSubmit={(event) => {
        event.preventDefault()
        void save()
      }}
      onKeyDown={(event) => {
        if (event.key !== 'Escape') return
        event.stopPropagation()
        void cancel()
      }}
    >
      <Field label="Maximum agent sessions" error={errorOf('max_agents')}>
        <Input
          type="number"
          min={0}
          max={32}
          step={1}
          required
          autoFocus
          readOnly={pending}
          value={limit}
          onChange={(event) => setLimit(event.currentTarget.value)}
        />
        <Note className="text-ui-sm">
          0 means unlimited. Idle and unconfirmed sessions keep a place until released or ended.
        </Note>
      </Field>
      <Field label="Repositories" error={errorOf('repositories')}>
        <Textarea
          minRows={2}
          maxRows={8}
          spellCheck={false}
          readOnly={pending}
          value={repositories}
          onValueChange={setRepositories}
        />
        <Note className="text-ui-sm">Shown to agents when choosing a computer. Enter one owner/name per line.</Note>
      </Field>
      {(error ?? refusal?.general) && <FieldError>{error ?? refusal?.general}</FieldError>}
      <div className="flex justify-end gap-2">
        <Button variant="ghost" size="compact" disabled={pending} focusableWhenDisabled onClick={() => void cancel()}>
          Cancel
        </Button>
        <Button type="submit" variant="primary" size="compact" busy={pending}>
          {pending ? 'Saving…' : 'Save'}
        </Button>
      </div>
    </form>
  )
}
