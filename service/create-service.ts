import { createAdaptorServer, type HttpBindings } from '@hono/node-server'
import { RESPONSE_ALREADY_SENT } from '@hono/node-server/utils/response'
import { Hono } from 'hono'
import type { Server } from 'node:http'
import type { AddressInfo } from 'node:net'
import { addAgentCreationRoutes } from './agent-creation.ts'
import { addAgentRoutes } from './agents.ts'
import { addAttachmentRoutes } from './attachments.ts'
import { addAvatarRoutes } from './avatars.ts'
import { addBrowserEgressRoutes, type BrowserEgress } from './browser-egress.ts'
import { addBrowserOperationRoutes, type BrowserOperations } from './browser-operations.ts'
import { addComposerDataRoutes } from './composer-data.ts'
import { addComputeRoutes } from './compute.ts'
import { addComputerSettingsRoutes } from './computer-settings.ts'
import { addComputerRoutes, type Computers } from './computers.ts'
import { addDevicePairingRoutes } from './device-pairing.ts'
import { addDeviceWorkRoutes, type DeviceWork } from './device-work.ts'
import { addDeviceRoutes } from './devices.ts'
import { addDocumentRoutes } from './documents.ts'
import { addEmailRoutes } from './email.ts'
import { addIntegrationRoutes } from './integrations.ts'
import { addLibraryRoutes } from './library.ts'
import { addLocalInferenceRoutes } from './local-inference.ts'
import { addLocalThreadRoutes } from './local-threads.ts'
import { addPlanRoutes } from './plans.ts'
import { addRelayFileRoutes } from './relay-files.ts'
import { addRelayRoutes } from './relay.ts'
import { addUsageRoutes } from './run-usage.ts'
import { addMissionControlRoutes } from './mission-control.ts'
import { addSettingsRoutes } from './settings.ts'
import { addSharingRoutes } from './sharing.ts'
import { addSlackRoutes } from './slack.ts'
import { addTeamAppRoutes } from './team-apps.ts'
import { addThreadAdoptionRoutes } from './thread-adoptions.ts'
import { addThreadRoutes } from './threads.ts'
import { addWebRoutes } from './web-pages.ts'
import { addAutomationRoutes } from './workflows/automation-routes.ts'
import { createWorkflowMachine } from './workflows/machine.ts'
import { addWorkflowProposalRoutes } from './workflows/proposal-routes.ts'
import { addWorkflowRunRoutes } from './workflows/run-routes.ts'
import { addAuthRoutes } from './auth.ts'
import { addAuthorizationPage } from './authorization-page.ts'
import { addControlMessageRoutes } from './control-messages.ts'
import { addControlRoutes } from './control.ts'
import { publishSnapshot } from './conversation-record.ts'
import { addConversationRoutes } from './conversations.ts'
import { createLocalThreads } from './demo/local-threads.ts'
import { createDemoWorkspace, type DemoOptions } from './demo/workspace.ts'
import { createFaults, type Faults, type RequestFault } from './faults.ts'
import { type Api, type Env, json, Refusal } from './http.ts'
import { addInputRoutes } from './inputs.ts'
import { addMeRoutes } from './me.ts'
import { createPersonalComputer, type PersonalComputer } from './personal-computer.ts'
import { createRequests, type Requests } from './requests.ts'
import { addRequestRoutes } from './request-routes.ts'
import { createRequestLog, type LoggedRequest, type RequestLog, withoutSecrets } from './request-log.ts'
import { createRuns, type Pace } from './runs.ts'
import { keepDevices } from './saved-devices.ts'
import type { Service } from './service.ts'
import { createSessions } from './sessions.ts'
import { createSocketServer } from './socket-server.ts'
import { createStreams } from './streams.ts'
import type { Workspace } from './workspace.ts'

export interface StandInOptions extends DemoOptions {
  /** Keeps the sign-ins and the registered computers across restarts. */
  readonly stateFile?: string
  readonly pace?: Partial<Pace>
  readonly historyPageSize?: number
  /** Lets the person's own computer connect by itself, which starts a service beside the application. */
  readonly lendsComputers?: boolean
}

export interface StandInService {
  readonly app: Api
  readonly fetch: (request: Request) => Response | Promise<Response>
  readonly faults: Faults
  readonly log: RequestLog
  readonly requests: Requests
  readonly computer: PersonalComputer
  readonly state: Workspace
  readonly computers: Computers
  readonly deviceWork: DeviceWork
  readonly browserOperations: BrowserOperations
  readonly browserEgress: BrowserEgress
  /** Sends an event to everybody who follows the conversation, for scripted streams. */
  publish(agentId: string, conversationId: string, kind: string, data: object): void
  /** 0 takes any free port. */
  listen(port?: number): Promise<{ readonly origin: string; close(): Promise<void> }>
}

const wait = (ms: number) => new Promise<void>((resolve) => void setTimeout(resolve, ms))

export function createStandInService(options: StandInOptions = {}): StandInService {
  const faults = createFaults()
  const log = createRequestLog()
  const streams = createStreams(faults)
  const pace = { deltaMs: 28, work: 1, ...options.pace }
  const runs = createRuns(streams, faults, pace)
  const requests = createRequests()
  const computer = createPersonalComputer(faults, createLocalThreads())
  const workspace = createDemoWorkspace(options)
  const service: Service = {
    workspace,
    sessions: createSessions(options.stateFile),
    faults,
    log,
    streams,
    runs,
    requests,
    machine: createWorkflowMachine({
      streams,
      publishSnapshot: (agent, conversation) => publishSnapshot(service, agent, conversation),
      work: pace.work,
    }),
    computer,
    historyPageSize: options.historyPageSize ?? 80,
    lendsComputers: options.lendsComputers ?? false,
    accepted: new Map(),
    authorizations: new Map(),
  }

  const app: Api = new Hono<Env>()
  const cut = (bindings: Partial<HttpBindings>): Response => {
    if (!bindings.incoming) throw new TypeError('fetch failed')
    bindings.incoming.socket.destroy()
    return RESPONSE_ALREADY_SENT
  }
  const refusalOf = ({ status = 503, code, error = 'The service is not available.', body }: RequestFault) =>
    json({ error, ...(code && { code }), ...body }, status)

  app.use(async (c, next) => {
    if (c.req.path.startsWith('/_')) return next()
    const { method, path } = c.req
    const key = c.req.header('Idempotency-Key')
    const isJson = c.req.header('Content-Type')?.startsWith('application/json')
    const entry: LoggedRequest = {
      at: new Date().toISOString(),
      method,
      path,
      query: c.req.query(),
      ...(key && { key }),
      ...(isJson && { body: withoutSecrets(await c.req.text()) }),
      status: 0,
      closed: false,
    }
    log.add(entry)
    const { outgoing } = c.env ?? {}
    outgoing?.once('close', () => (entry.closed = !outgoing.writableFinished))

    if (faults.current.unreachable) return cut(c.env)
    const fault = faults.take(method, path, entry.body)
    if (fault?.do === 'cut-before') return cut(c.env)
    if (fault?.do === 'slow') await wait(fault.ms ?? 3000)
    if (fault?.do === 'hold') await faults.changed()
    // Whoever asked has gone, so nothing is carried out.
    if (outgoing?.destroyed) return cut(c.env)
    if (fault?.do === 'redirect') return c.redirect(fault.location ?? 'https://elsewhere.example/')
    if (fault?.do === 'answer') {
      entry.status = fault.status ?? 503
      return refusalOf(fault)
    }
    await next()
    if (fault?.do === 'late') await wait(fault.ms ?? 3000)
    if (fault?.do === 'cut-after' || faults.current.unreachable) {
      c.res = cut(c.env)
      return
    }
    entry.status = c.res.status
    const isRecord = c.res.ok && c.res.headers.get('Content-Type')?.startsWith('application/json')
    if (isRecord && faults.changes(method, path)) {
      const changed = json(faults.change(method, path, await c.res.json()), c.res.status)
      c.res = undefined
      c.res = changed
    }
  })

  app.onError((error) => {
    if (error instanceof Refusal) return json(error.body, error.status)
    console.error(error)
    return json({ error: 'The stand-in service broke down.' }, 500)
  })
  app.notFound((c) => {
    console.error(`Unknown request: ${c.req.method} ${c.req.path}`)
    return json({ error: `The stand-in service does not know ${c.req.method} ${c.req.path}` }, 404)
  })

  if (options.stateFile) keepDevices(app, workspace, options.stateFile)
  for (const addRoutes of [
    addAuthRoutes,
    addAuthorizationPage,
    addMeRoutes,
    addAgentCreationRoutes,
    addAgentRoutes,
    addAvatarRoutes,
    addConversationRoutes,
    addInputRoutes,
    addControlRoutes,
    addControlMessageRoutes,
    addAttachmentRoutes,
    addComposerDataRoutes,
    addComputeRoutes,
    addComputerSettingsRoutes,
    addDevicePairingRoutes,
    addDeviceRoutes,
    addDocumentRoutes,
    addEmailRoutes,
    addIntegrationRoutes,
    addLibraryRoutes,
    addLocalInferenceRoutes,
    addLocalThreadRoutes,
    addPlanRoutes,
    addMissionControlRoutes,
    addRelayFileRoutes,
    addRelayRoutes,
    addRequestRoutes,
    addSettingsRoutes,
    addSharingRoutes,
    addSlackRoutes,
    addTeamAppRoutes,
    addThreadRoutes,
    addUsageRoutes,
    addWebRoutes,
    addAutomationRoutes,
    addWorkflowProposalRoutes,
    addWorkflowRunRoutes,
  ])
    addRoutes(app, service)
  const sockets = createSocketServer()
  const browserOperations = addBrowserOperationRoutes(app, service, sockets)
  const browserEgress = addBrowserEgressRoutes(app, service, sockets)
  const computers = addComputerRoutes(app, service, browserEgress)
  const deviceWork = addDeviceWorkRoutes(app, service)
  addThreadAdoptionRoutes(app, service, deviceWork)

  return {
    app,
    fetch: (request) => app.fetch(request),
    faults,
    log,
    requests,
    computer,
    state: workspace,
    computers,
    deviceWork,
    browserOperations,
    browserEgress,
    publish(agentId, conversationId, kind, data) {
      const agent = workspace.organizations.flatMap(({ agents }) => agents).find(({ id }) => id === agentId)
      const conversation = agent?.conversations.get(conversationId)
      if (!conversation) throw new Error(`No conversation ${conversationId} of ${agentId}`)
      streams.publish(conversation, kind, data)
    },
    async listen(port = 0) {
      const server = createAdaptorServer({ fetch: app.fetch }) as Server
      sockets.attach(server)
      await new Promise<void>((resolve, reject) => {
        server.once('error', reject)
        server.listen(port, '127.0.0.1', resolve)
      })
      runs.origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
      return {
        origin: runs.origin,
        async close() {
          runs.dispose()
          requests.dispose()
          computer.dispose()
          service.machine.dispose()
          const isClosed = new Promise((resolve) => server.close(resolve))
          server.closeAllConnections()
          sockets.close()
          await Promise.all([isClosed, computers.close()])
        },
      }
    },
  }
}
