import { useAction } from '#ui/base/common/use-action.ts'
import { Text } from '#ui/base/kit/text.tsx'
import { useLoadState, useRow } from '#ui/state/cache/use-collection.ts'
import { usePanelHost } from '../../panel/panel-host.ts'
import { RoutinesPanel } from '../../panel/routines-panel.tsx'
import { usePanelAgent } from '../../panel/use-panel-agent.ts'

/** What the agent does by itself, at its times. */
export function AgentRoutines() {
  const { agent } = usePanelHost()
  const { api, data, call } = usePanelAgent()
  const inspector = data.inspector(agent.id)
  const page = useRow(inspector.routines, agent.id)?.value
  const state = useLoadState(inspector.routines)
  const { pending, error, run } = useAction()
  return (
    <RoutinesPanel
      data={page}
      setData={inspector.replaceRoutines}
      updateRoutine={(routineId, change) => api.sidebar.updateRoutine({ ...call, routineId, change })}
      loading={pending || (!page && state === 'loading')}
      loadError={error !== null || (!page && state === 'failed') ? 'Could not load routines.' : null}
      load={(cursor) => void run(() => inspector.loadRoutines(cursor))}
      empty={
        <Text as="p" size="sm" tone="muted">
          Ask {agent.name} to run something on a schedule.
        </Text>
      }
    />
  )
}
