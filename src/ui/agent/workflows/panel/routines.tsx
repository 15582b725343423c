import { useState } from 'react'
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
  const [isLoading, setIsLoading] = useState(false)
  const [hasFailed, setHasFailed] = useState(false)
  const load = async (cursor?: string) => {
    setIsLoading(true)
    setHasFailed(false)
    await inspector.loadRoutines(cursor).catch(() => setHasFailed(true))
    setIsLoading(false)
  }
  return (
    <RoutinesPanel
      data={page}
      setData={inspector.replaceRoutines}
      updateRoutine={(routineId, change, signal) => api.sidebar.updateRoutine({ ...call, signal, routineId, change })}
      loading={isLoading || (!page && state === 'loading')}
      loadError={hasFailed || (!page && state === 'failed') ? 'Could not load routines.' : null}
      load={(cursor) => void load(cursor)}
      empty={
        <Text as="p" size="sm" tone="muted">
          Ask {agent.name} to run something on a schedule.
        </Text>
      }
    />
  )
}
