import { useState } from 'react'
import type { InspectorViewKey } from '../panel/views.ts'

/** The view from which the person came to this one. Null at a start, and with another agent. */
export function useEarlierView(agentId: string, view: InspectorViewKey): InspectorViewKey | null {
  const [shown, setShown] = useState({ agentId, view, cameFrom: null as InspectorViewKey | null })
  if (shown.agentId === agentId && shown.view === view) return shown.cameFrom
  const cameFrom = shown.agentId === agentId ? shown.view : null
  setShown({ agentId, view, cameFrom })
  return cameFrom
}
