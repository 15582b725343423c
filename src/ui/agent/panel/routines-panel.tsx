import { type ReactNode, useRef, useState } from 'react'
import { errorText, isAccessLost } from '#shared/api-error.ts'
import { formatClock, formatDayAndClock, isSameDay } from '#ui/base/common/times.ts'
import { Badge } from '#ui/base/kit/badge.tsx'
import { Button } from '#ui/base/kit/button.tsx'
import { Callout } from '#ui/base/kit/callout.tsx'
import { Select } from '#ui/base/kit/select.tsx'
import { SettingsSection } from '#ui/base/kit/settings-layout.tsx'
import { Skeleton } from '#ui/base/kit/skeleton.tsx'
import { Switch } from '#ui/base/kit/switch.tsx'
import { Text } from '#ui/base/kit/text.tsx'
import type { Routine, RoutinesPage } from '#ui/state/api/records.ts'

export type RoutineChange = { readonly enabled: boolean } | { readonly utility_model: string | null }

export interface RoutinesPanelProps {
  title?: string
  /** Stands under the title. */
  note?: string
  data: RoutinesPage | undefined
  setData: (change: (page: RoutinesPage | undefined) => RoutinesPage | null | undefined) => Promise<void>
  updateRoutine: (
    routineId: string,
    change: RoutineChange,
  ) => Promise<{ readonly routine: Routine; readonly can_manage?: boolean }>
  loading: boolean
  loadError: string | null
  /** From the start, or the page after the cursor. */
  load: (cursor?: string) => void
  empty: ReactNode
  /** What else can be done with a routine. */
  routineActions?: (routineId: string) => ReactNode
}

/** The routines of one agent, in the cloud or on this computer. */
export function RoutinesPanel(props: RoutinesPanelProps) {
  const { title = 'Routines', note, data, loading, loadError, load, empty, routineActions } = props
  const { pending, error, change, forgetError } = useRoutineChanges(props)
  const shownError = error ?? loadError
  const isBusy = loading || pending.size > 0
  return (
    <SettingsSection
      title={title}
      className="px-2"
      action={
        <Button
          variant="ghost"
          size="compact"
          flush="end"
          disabled={isBusy}
          focusableWhenDisabled
          onClick={() => {
            forgetError()
            load()
          }}
        >
          Refresh
        </Button>
      }
    >
      {note && (
        <Text as="p" size="sm" tone="muted">
          {note}
        </Text>
      )}
      {shownError && <Callout tone="danger" description={shownError} />}
      {!data && loading && <Skeleton className="h-32" aria-label="Loading routines" />}
      {data?.routines.length === 0 && empty}
      {data && data.routines.length > 0 && !data.can_manage && (
        <Text as="p" size="sm" tone="muted">
          Only this agent’s managers can change its routines.
        </Text>
      )}
      {data?.routines.map((routine) => (
        <RoutineRow
          key={routine.id}
          routine={routine}
          pending={pending.get(routine.id)}
          disabled={!data.can_manage || pending.has(routine.id)}
          onChange={(patch) => void change(routine.id, patch)}
        >
          {routineActions?.(routine.id)}
        </RoutineRow>
      ))}
      {data?.next_cursor && (
        <Button variant="ghost" size="compact" disabled={isBusy} onClick={() => load(data.next_cursor!)}>
          {loading ? 'Loading…' : 'More routines'}
        </Button>
      )}
    </SettingsSection>
  )
}

/**
 * One change for each routine at a time. It shows at once, and goes back when it is refused. Leaving does not end it: the
 * list outlives the view.
 */
function useRoutineChanges({ data, setData, updateRoutine, load }: RoutinesPanelProps) {
  const [pending, setPending] = useState<ReadonlyMap<string, RoutineChange>>(new Map())
  const [error, setError] = useState<string | null>(null)
  const running = useRef(new Set<string>())

  async function change(routineId: string, patch: RoutineChange) {
    if (!data?.can_manage || running.current.has(routineId)) return
    running.current.add(routineId)
    setPending((known) => new Map(known).set(routineId, patch))
    setError(null)
    try {
      const answer = await updateRoutine(routineId, patch)
      await setData(
        (page) =>
          page && {
            ...page,
            can_manage: page.can_manage === true && answer.can_manage !== false,
            routines: page.routines.map((one) => (one.id === routineId ? answer.routine : one)),
          },
      )
    } catch (failure) {
      if (isAccessLost(failure)) await setData(() => null)
      // It may have counted without an answer, or somebody else was faster.
      else load()
      setError(errorText(failure, 'Routine could not be updated. Refresh and try again.'))
    }
    running.current.delete(routineId)
    setPending((known) => new Map([...known].filter(([id]) => id !== routineId)))
  }
  return { pending, error, change, forgetError: () => setError(null) }
}

const formatTime = (time: string) => (isSameDay(time, Date.now()) ? formatClock : formatDayAndClock)(time)

/** When the routine runs next, and how it went last. */
export function routineStatus({ enabled, next_run_at, last_run_at, last_status }: Routine): string {
  const outcome = last_status && last_status !== 'ok' ? ` (${last_status})` : ''
  return [
    enabled && next_run_at && `Next ${formatTime(next_run_at)}`,
    last_run_at && `Last ${formatTime(last_run_at)}${outcome}`,
  ]
    .filter(Boolean)
    .join(' · ')
}

interface RoutineRowProps {
  routine: Routine
  pending: RoutineChange | undefined
  disabled: boolean
  onChange: (change: RoutineChange) => void
  children?: ReactNode
}

const automatic = 'automatic'

function RoutineRow({ routine, pending, disabled, onChange, children }: RoutineRowProps) {
  const { id, name, managed, schedule_label, description, last_error, utility_model } = routine
  const switchId = `routine-${id}`
  const modelId = `routine-model-${id}`
  const status = pending ? 'Saving…' : routineStatus(routine)
  const chosen = pending && 'utility_model' in pending ? pending.utility_model : utility_model?.selected
  const model = chosen ?? automatic
  const options = utility_model?.options ?? []
  const isLost = model !== automatic && !options.some((option) => option.id === model)
  return (
    <div className="flex flex-col gap-2">
      <div className="flex items-start gap-3">
        <label htmlFor={switchId} title={name} className="line-clamp-2 min-w-0 flex-1 font-medium wrap-anywhere">
          {name}{' '}
          {managed && (
            <Badge size="sm" className="ms-1">
              Built in
            </Badge>
          )}
        </label>
        <Switch
          tone="neutral"
          id={switchId}
          checked={pending && 'enabled' in pending ? pending.enabled : routine.enabled}
          disabled={disabled}
          onCheckedChange={(enabled) => onChange({ enabled })}
        />
      </div>
      <div className="-mt-1.5 flex items-end gap-3">
        <div className="flex min-w-0 flex-1 flex-col gap-0.5">
          <Text as="p" size="sm" tone="muted" breakWords>
            {schedule_label}
          </Text>
          {description && (
            <Text as="p" size="sm" tone="muted" breakWords>
              {description}
            </Text>
          )}
          {status && (
            <Text as="p" size="sm" tone="subtle">
              {status}
            </Text>
          )}
        </div>
        {children}
      </div>
      {utility_model && (
        <div className="flex items-center gap-3">
          <label htmlFor={modelId} className="flex-1 text-ui-sm text-fg-muted">
            Utility model
          </label>
          <Select
            id={modelId}
            size="sm"
            value={model}
            disabled={disabled}
            options={[
              { value: automatic, label: 'Automatic' },
              ...(isLost ? [{ value: model, label: 'Saved model unavailable', disabled: true }] : []),
              ...options.map((option) => ({ value: option.id, label: option.label })),
            ]}
            onValueChange={(next) => onChange({ utility_model: next === automatic ? null : next })}
          />
        </div>
      )}
      {last_error && <Callout tone="danger" description={last_error} />}
    </div>
  )
}
