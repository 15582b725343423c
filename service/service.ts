import type { Faults } from './faults.ts'
import type { PersonalComputer } from './personal-computer.ts'
import { type Call, Refusal } from './http.ts'
import type { RequestLog } from './request-log.ts'
import type { Requests } from './requests.ts'
import type { Runs } from './runs.ts'
import type { Session, Sessions } from './sessions.ts'
import type { Streams } from './streams.ts'
import type { WorkflowMachine } from './workflows/machine.ts'
import {
  type Agent,
  type Conversation,
  createConversation,
  mainConversationId,
  type Organization,
  type Run,
  type User,
  type Workspace,
} from './workspace.ts'

export interface AcceptedInput {
  readonly fingerprint: string
  readonly conversation: Conversation
  /** Absent for a command. */
  readonly run: Run | null
  readonly command: object | null
}

/** A sign-in at an app that waits for the person in the browser. */
export interface Authorization {
  readonly title: string
  finish(isAllowed: boolean): void
}

/** What the routes share. */
export interface Service {
  readonly workspace: Workspace
  readonly sessions: Sessions
  readonly faults: Faults
  readonly log: RequestLog
  readonly streams: Streams
  readonly runs: Runs
  readonly requests: Requests
  readonly machine: WorkflowMachine
  readonly computer: PersonalComputer
  readonly historyPageSize: number
  readonly lendsComputers: boolean
  /** Inputs by agent and idempotency key. */
  readonly accepted: Map<string, AcceptedInput>
  readonly authorizations: Map<string, Authorization>
}

export function sessionOf(service: Service, c: Call): Session {
  const token = c.req.header('Authorization')?.match(/^Bearer (.+)$/)?.[1]
  const session = token && service.sessions.find(token)
  if (!session) throw new Refusal(401, 'Sign in again.')
  return session
}

export function userOf(service: Service, c: Call): User {
  const { userId } = sessionOf(service, c)
  const user = service.workspace.users.find(({ id }) => id === userId)
  if (!user) throw new Refusal(401, 'Sign in again.')
  return user
}

export function organizationOf(service: Service, c: Call): Organization {
  const user = userOf(service, c)
  const organization = service.workspace.organizations.find(({ id }) => id === c.req.param('organization'))
  if (!organization || !user.organizationIds.includes(organization.id))
    throw new Refusal(404, 'The organization does not exist.')
  return organization
}

export function agentOf(service: Service, c: Call): Agent {
  const agent = organizationOf(service, c).agents.find(({ id }) => id === c.req.param('agent'))
  if (!agent) throw new Refusal(404, 'The agent does not exist.')
  if (agent.revoked) throw new Refusal(403, 'This agent is no longer shared with you.')
  return agent
}

const gatewayFailures = {
  starting: ['gateway_starting', 'The agent’s computer is starting.'],
  draining: ['deploy_draining', 'The agent is being updated.'],
  failed: ['gateway_failed', 'The agent’s computer could not start.'],
} as const

/** For what only the agent's computer can answer. */
export function assertReady(agent: Agent): void {
  if (agent.gateway === 'ready') return
  const [code, error] = gatewayFailures[agent.gateway]
  throw new Refusal(503, agent.setupError ?? error, { code })
}

export function conversationOf(agent: Agent, id = mainConversationId): Conversation {
  const found = agent.conversations.get(id)
  if (found) return found
  if (id !== mainConversationId) throw new Refusal(404, 'The conversation does not exist.')
  const main = createConversation(id, agent.name)
  agent.conversations.set(id, main)
  return main
}

export function membershipId(user: User, organization: Organization): string {
  return `organization_membership_${user.id}_${organization.slug}`
}

export function inputKey(agent: Agent, key: string): string {
  return JSON.stringify([agent.id, key])
}
