import { errorText, type FieldErrors, TavApiError } from '#shared/api-error.ts'
import { isBlank } from '#shared/checks.ts'
import { createSnapshotStore, type ReadableStore } from '#shared/snapshot-store.ts'
import type { ApiClient } from '#ui/state/api/api-client.ts'
import { followRows } from '#ui/state/cache/follow-rows.ts'
import type { CreationDraftRow, PendingCreation } from '#ui/state/cache/rows.ts'
import type { WorkspaceCache } from '#ui/state/cache/types.ts'
import type { WorkspaceController } from '#ui/state/controller/types.ts'
import { canCreateAgents } from './can-create.ts'

export type Audience = 'private' | 'organization'

interface CreationFields {
  readonly name: string
  readonly visibility: Audience
  readonly connectionGrants: readonly string[]
}

export interface CreationState extends CreationFields {
  /** The request whose answer is not known. It keeps its key, so that another try finds the same agent. */
  readonly operation: PendingCreation | null
  readonly createdAgentId: string | null
  /** Another try has failed too. */
  readonly canStartOver: boolean
  readonly pending: boolean
  readonly error: string | null
  readonly fieldErrors: FieldErrors | null
}

export interface CreationStore extends ReadableStore<CreationState> {
  /** Nothing can be changed while a request is under way or unanswered. */
  update(change: Partial<CreationFields>): void
  /** Creates the agent, or opens the one that is there. Tells whether the person is with it now. */
  submit(): Promise<boolean>
  /** Gives up a request that stays without an answer, so that the person can change it. */
  startOver(): void
}

export interface CreationServices {
  readonly cache: WorkspaceCache
  readonly organizationId: string
  readonly api: { readonly agents: Pick<ApiClient['agents'], 'create'> }
  readonly workspace: Pick<WorkspaceController, 'getShellSnapshot' | 'selectAgent' | 'closeCreation'>
}

const draftId = 'new'
const noDraft = { operation: null, createdAgentId: null }
const draftFailure = 'Could not save the local draft.'

/** These depend on the moment: the same request may succeed later, or has already. */
const passingStatuses = [401, 407, 408, 409, 425, 429]
const isRefused = (error: unknown): boolean =>
  error instanceof TavApiError && error.status >= 400 && error.status < 500 && !passingStatuses.includes(error.status)

const fieldsOf = (row: CreationDraftRow | undefined) => ({
  name: row?.name ?? '',
  visibility: row?.visibility === 'organization' ? ('organization' as const) : ('private' as const),
  connectionGrants: row?.connectionGrants ?? [],
  operation: row?.operation ?? null,
  createdAgentId: row?.createdAgentId ?? null,
})

function requestBody({ name, visibility, connectionGrants }: PendingCreation) {
  return {
    runtime_version: 'v2',
    name,
    visibility,
    // A private agent uses all accounts of its owner.
    ...(visibility === 'organization' &&
      connectionGrants.length > 0 && { configuration: { connection_grants: connectionGrants } }),
  }
}

/**
 * The agent that is being created in one workspace. It outlives the screen, which may be closed while the request runs,
 * and follows its stored draft, which also goes when the agent does.
 */
export function createCreationStore({ cache, organizationId, api, workspace }: CreationServices): CreationStore {
  const read = () => fieldsOf(cache.creationDrafts.get(draftId))
  const store = createSnapshotStore<CreationState>({
    ...read(),
    canStartOver: false,
    pending: false,
    error: null,
    fieldErrors: null,
  })
  const set = (change: Partial<CreationState>) => store.set({ ...store.getSnapshot(), ...change })
  followRows(cache.creationDrafts, () => {
    const stored = read()
    const wasReset = store.getSnapshot().createdAgentId !== null && stored.createdAgentId === null
    set({ ...stored, ...(wasReset && { error: null, fieldErrors: null }) })
  })

  /** What cannot be stored is kept for as long as the window is open. */
  async function save(change: Partial<CreationDraftRow>): Promise<void> {
    const { name, visibility, connectionGrants, operation, createdAgentId } = store.getSnapshot()
    await cache.saveCreationDraft({
      id: draftId,
      name,
      visibility,
      connectionGrants,
      operation,
      createdAgentId,
      ...change,
    })
  }
  const saveQuietly = (change: Partial<CreationDraftRow>) => save(change).catch(() => undefined)

  const isShown = () => {
    const { data, creating, localCreation } = workspace.getShellSnapshot()
    return !cache.disposed && data === cache && creating && !localCreation
  }

  const agentsNamed = (name: string) => cache.agents.toArray.filter(({ value }) => value.name === name)

  /** One that the first try may have made. */
  const findMade = ({ name, visibility, namesakeIds }: PendingCreation) =>
    agentsNamed(name).find(
      ({ id, value }) =>
        namesakeIds?.includes(id) === false &&
        value.can_manage !== false &&
        (value.visibility ?? visibility) === visibility,
    )?.id

  async function create(): Promise<string | null> {
    const { operation: recorded, name, visibility, connectionGrants } = store.getSnapshot()
    const operation: PendingCreation = recorded ?? {
      key: crypto.randomUUID(),
      name: name.trim(),
      visibility,
      connectionGrants,
      namesakeIds: agentsNamed(name.trim()).map(({ id }) => id),
    }
    await saveQuietly({ operation })
    const isCurrent = () => !cache.disposed && store.getSnapshot().operation?.key === operation.key
    if (recorded) {
      await cache.agents.utils.refetch({ throwOnError: true })
      if (!isCurrent()) return null
      // One of the team may be somebody else's, so there the service has to tell.
      const made = operation.visibility === 'private' && findMade(operation)
      if (made) return made
    }
    try {
      const { id } = await api.agents.create({ organizationId, key: operation.key, body: requestBody(operation) })
      return isCurrent() ? id : null
    } catch (error) {
      if (!isRefused(error) || !isCurrent()) throw error
      // It may be refused because the first try has made the last one that the plan allows.
      const made = recorded && findMade(operation)
      if (made) return made
      await saveQuietly({ operation: null })
      throw error
    }
  }

  async function open(agentId: string): Promise<boolean> {
    if (!isShown()) return false
    await cache.agents.utils.refetch({ throwOnError: true })
    if (!isShown()) return false
    await workspace.selectAgent(agentId, { keepCreationOpen: true })
    const { page, error } = workspace.getShellSnapshot()
    // Refused, it is forgotten, and the draft with it.
    if (store.getSnapshot().createdAgentId !== agentId) throw new Error(error ?? 'This agent is no longer available.')
    if (page?.selected_agent?.id !== agentId)
      throw new Error('Agent created. Reopen it when the connection is available.')
    const shouldClose = isShown()
    // First, or the empty form would show for a moment.
    if (shouldClose) workspace.closeCreation()
    await saveQuietly({ name: '', visibility: 'private', connectionGrants: [], ...noDraft })
    return shouldClose
  }

  return {
    getSnapshot: store.getSnapshot,
    subscribe: store.subscribe,

    update(change) {
      const { pending, operation, createdAgentId } = store.getSnapshot()
      if (cache.disposed || pending || operation || createdAgentId !== null) return
      set({ ...change, error: null, fieldErrors: null })
      save({}).catch((error: unknown) => set({ error: errorText(error, draftFailure) }))
    },

    async submit() {
      const { pending, operation, name, createdAgentId } = store.getSnapshot()
      if (cache.disposed || pending) return false
      if (createdAgentId === null) {
        const snapshot = workspace.getShellSnapshot()
        if (snapshot.data !== cache || !canCreateAgents(snapshot) || (!operation && isBlank(name))) return false
      }
      set({ pending: true, canStartOver: false, error: null, fieldErrors: null })
      let isOpened = false
      try {
        const agentId = createdAgentId ?? (await create())
        if (agentId !== null) {
          if (createdAgentId === null) await saveQuietly({ operation: null, createdAgentId: agentId })
          isOpened = await open(agentId)
        }
      } catch (error) {
        set({
          canStartOver: operation !== null,
          error: errorText(error, 'Creation could not be confirmed. Retry the same request.'),
          fieldErrors: error instanceof TavApiError ? error.errors : null,
        })
      }
      set({ pending: false })
      return isOpened
    },

    startOver() {
      const { pending, canStartOver } = store.getSnapshot()
      if (cache.disposed || pending || !canStartOver) return
      set({ canStartOver: false, error: null, fieldErrors: null })
      void saveQuietly({ operation: null })
    },
  }
}

const stores = new WeakMap<WorkspaceCache, CreationStore>()

export const creationStoreOf = (services: CreationServices): CreationStore =>
  stores.getOrInsertComputed(services.cache, () => createCreationStore(services))
