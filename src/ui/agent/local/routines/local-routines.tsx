import { useState } from 'react'
import { type LocalConversationRecord, type LocalRoutine, readLocalRoutine } from '#shared/local-agents/records.ts'
import { useKeptState } from '#ui/base/common/kept-state.ts'
import { useAction } from '#ui/base/common/use-action.ts'
import { Button } from '#ui/base/kit/button.tsx'
import type { SelectOption } from '#ui/base/kit/select.tsx'
import { Text } from '#ui/base/kit/text.tsx'
import { ask, type LocalAgentClient, tell } from '#ui/state/local-agents/client.ts'
import { type RoutineChange, RoutinesPanel } from '../../panel/routines-panel.tsx'
import { BackgroundOperationSettings } from './background-settings.tsx'
import { RoutineForm, type RoutinePlan } from './routine-form.tsx'
import { toRoutinePanelRecord } from './routine-record.ts'
import { useLocalRoutines } from './use-local-routines.ts'

interface LocalRoutinesSectionProps {
  client: LocalAgentClient
  /** What the person writes stays for as long as it is there. */
  keptBy: object
  conversation: LocalConversationRecord
  /** All conversations of the agent, under the names that the person knows. */
  conversations: readonly SelectOption<string>[]
}

export type LocalRoutinesProps = Omit<LocalRoutinesSectionProps, 'conversation'> & {
  conversation: LocalConversationRecord | null
}

/** What a conversation does by itself, and whether it goes on without the application. */
export const LocalRoutines = ({ conversation, ...props }: LocalRoutinesProps) =>
  conversation ? (
    <LocalRoutinesSection key={conversation.id} conversation={conversation} {...props} />
  ) : (
    <Text as="p" size="sm" tone="muted" className="px-2">
      Start a conversation to add a Local routine.
    </Text>
  )

function LocalRoutinesSection({ client, keptBy, conversation, conversations }: LocalRoutinesSectionProps) {
  const threadId = conversation.id
  const { routines, error: readError, read } = useLocalRoutines(client, threadId)
  const { pending, error, clearError, run } = useAction()
  const [edited, setEdited, endEdit] = useKeptState<LocalRoutine | null>(
    keptBy,
    `edited-routine:${threadId}`,
    () => null,
  )
  const [restored] = useState(edited)

  async function save(plan: RoutinePlan, forgetDraft: () => void) {
    const isSaved = await run(async () => {
      await (edited
        ? tell(client, 'updateRoutine', { routineId: edited.id, ...plan })
        : tell(client, 'saveRoutine', plan))
      forgetDraft()
      endEdit()
    }, 'The routine could not be saved.')
    if (isSaved) await read()
  }

  async function remove(routineId: string) {
    const isRemoved = await run(() => tell(client, 'deleteRoutine', { routineId }), 'The routine could not be removed.')
    if (!isRemoved) return
    if (edited?.id === routineId) endEdit()
    await read()
  }

  async function change(routineId: string, patch: RoutineChange) {
    const enabled = 'enabled' in patch && patch.enabled
    return {
      routine: toRoutinePanelRecord(await ask(client, 'updateRoutine', { routineId, enabled }, readLocalRoutine)),
    }
  }

  function actionsOf(routineId: string) {
    const routine = routines?.find(({ id }) => id === routineId)
    return (
      routine && (
        <div className="flex shrink-0">
          <Button
            variant="ghost"
            size="compact-xs"
            aria-label={`Edit routine ${routine.text}`}
            disabled={pending}
            onClick={() => setEdited(routine)}
          >
            Edit
          </Button>
          <Button
            variant="ghost"
            size="compact-xs"
            flush="end"
            aria-label={`Remove routine ${routine.text}`}
            disabled={pending}
            onClick={() => void remove(routineId)}
          >
            Remove
          </Button>
        </div>
      )
    )
  }

  return (
    <>
      <BackgroundOperationSettings client={client} conversation={conversation} />
      <RoutinesPanel
        title="Local routines"
        note="Routines run in this conversation while the Local host is available. Missed runs are skipped."
        data={routines ? { can_manage: true, routines: routines.map(toRoutinePanelRecord) } : undefined}
        setData={read}
        updateRoutine={change}
        loading={!routines && !readError}
        loadError={error ?? readError}
        load={() => {
          clearError()
          void read()
        }}
        empty={
          <Text as="p" size="sm" tone="muted">
            No routines in this conversation.
          </Text>
        }
        routineActions={actionsOf}
      />
      <RoutineForm
        key={edited?.id}
        threadId={threadId}
        keptBy={keptBy}
        routine={edited}
        // Whoever only comes back to this view may be writing elsewhere.
        takesFocus={edited !== null && edited !== restored}
        conversations={conversations}
        isBusy={pending}
        onSave={(plan, forget) => void save(plan, forget)}
        onCancel={endEdit}
      />
    </>
  )
}
