/** Names the route of one agent's web traffic, for as long as the sign-in is the same. */
export interface EgressRouteRequest {
  readonly organizationId: string
  readonly agentId: string
  readonly generation: number
}

export interface EgressRouteState {
  /** The service sends the agent's browser through this computer. */
  readonly enabled: boolean
  readonly connected: boolean
}

/** What the page does with the browsers and the network that agents use here. */
export interface AgentBrowserOperations {
  /** Null when this computer has no route for the agent. */
  'browserEgress.status'(request: EgressRouteRequest): EgressRouteState | null
  'browserEgress.set'(request: EgressRouteRequest, enabled: boolean): EgressRouteState
  /** Takes the person's own browser back from agents, when the device is this computer. */
  releaseUserBrowser(deviceId: string): void
}

export interface AgentBrowserEvents {
  'browserEgress.subscribe': EgressRouteRequest & EgressRouteState
}

export const agentBrowserOperations: Record<keyof AgentBrowserOperations, true> = {
  'browserEgress.status': true,
  'browserEgress.set': true,
  releaseUserBrowser: true,
}
