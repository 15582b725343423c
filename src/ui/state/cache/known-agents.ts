import type { AgentDetail, AgentSummary, RosterEntry } from '../api/records.ts'
import { rosterPage } from './local-tables.ts'
import type { AgentRow, PageRow } from './rows.ts'

/**
 * The roster as the service lists it. A known agent whose new record cannot be read keeps the last good one and its
 * place: without it, the person would seem to have lost access. One that was never read is left out.
 */
export function keepKnownAgents(listed: readonly RosterEntry[], known: readonly AgentRow[]): AgentSummary[] {
  const knownById = new Map(known.map(({ id, value }) => [id, value]))
  const listedIds = new Set(listed.map(({ id }) => id))
  // A record that does not even tell its id may be any of these.
  const missing = known.filter(({ id }) => !listedIds.has(id)).map(({ value }) => value)
  const lastNameless = listed.findLastIndex(({ id }) => id === null)
  return listed.flatMap(({ id, agent }, index) => {
    if (agent) return agent
    if (id === null) return missing.splice(0, index === lastNameless ? missing.length : 1)
    return knownById.get(id) ?? []
  })
}

interface KnownRecords {
  readonly pages: { get(id: string): PageRow | undefined }
  readonly agents: { get(id: string): AgentRow | undefined }
}

/** The last good record of an agent; without an id, of the one that the service chose last. */
export const lastGoodAgent = ({ pages, agents }: KnownRecords, agentId: string | null): AgentDetail | null =>
  pages.get(agentId ?? rosterPage)?.value.selected_agent ??
  (agentId === null ? null : agents.get(agentId)?.value) ??
  null
