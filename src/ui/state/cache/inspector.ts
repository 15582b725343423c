import { nullOr, type Reader } from '#shared/readers.ts'
import { createSerialQueue } from '#shared/serial-queue.ts'
import { loadAppConnections } from '../api/clients/integrations.ts'
import { mergeById } from '../api/merge-by-id.ts'
import { appConnectionsPage, libraryPage, repositoriesValue, routinesPage, skillsValue } from '../api/record-readers.ts'
import type { AppConnectionsPage, LibraryPage, RepositoriesValue, RoutinesPage, SkillsValue } from '../api/records.ts'
import type { CacheContext } from './context.ts'
import { readPages } from './pages.ts'
import { valueRow } from './row-readers.ts'
import { createServerRows, withRow } from './server-collection.ts'
import type { ValueRow } from './rows.ts'
import type { Inspector } from './types.ts'

export interface InspectorRows extends Inspector {
  forget(): Promise<void>
}

/** The lists of one agent's side panel. */
export function createInspector(context: CacheContext, agentId: string): InspectorRows {
  const { api, organizationId } = context

  function list<T>(name: string, value: Reader<T>, read: () => Promise<T>) {
    const rows = createServerRows<ValueRow<T>>(context, {
      id: `${name}:${agentId}`,
      queryKey: [name, organizationId, agentId],
      stored: { version: 1, read: valueRow(value) },
      refetchInterval: 30_000,
      async load() {
        const isCurrent = context.guard(agentId)
        const answer = await read()
        return isCurrent() ? [{ id: agentId, value: answer }] : []
      },
    })
    return {
      ...rows,
      value: () => rows.rows()[0]?.value,
      set: (value: T) => rows.write(withRow({ id: agentId, value })),
    }
  }

  const library = list<LibraryPage>('library', libraryPage, async () => {
    const read = (cursor?: string) => api.sidebar.library({ organizationId, agentId, cursor })
    const { pages, last } = await readPages('Library', read, (page) => page.pagination?.next)
    return { ...last, items: mergeById(...pages.map((page) => page.items)) }
  })
  const routines = list<RoutinesPage>('routines', routinesPage, async () => {
    const read = (cursor?: string) => api.sidebar.routines({ organizationId, agentId, cursor })
    const { pages, last } = await readPages('Routine', read, (page) => page.next_cursor)
    return { ...last, routines: mergeById(...pages.map((page) => page.routines)) }
  })
  const integrations = list<AppConnectionsPage | null>('integrations', nullOr(appConnectionsPage), () =>
    loadAppConnections(api.integrations, { organizationId, agentId }),
  )
  const skills = list<SkillsValue>('skills', skillsValue, () => api.sidebar.skills({ organizationId, agentId }))
  const repositories = list<RepositoriesValue>('repositories', repositoriesValue, () =>
    api.repositories.read({ organizationId, agentId }),
  )
  const lists = [library, routines, integrations, skills, repositories]

  const routineChanges = createSerialQueue()

  return {
    library: library.collection,
    routines: routines.collection,
    integrations: integrations.collection,
    skills: skills.collection,
    repositories: repositories.collection,

    async replaceRoutines(change) {
      const isCurrent = context.guard(agentId)
      await routineChanges.run(async () => {
        await routines.restored()
        if (!isCurrent()) return
        const value = typeof change === 'function' ? change(routines.value()) : change
        if (value) routines.set(value)
        else routines.write(() => [])
      })
    },

    async restoreRepositories() {
      const isCurrent = context.guard(agentId)
      await repositories.restored()
      return isCurrent() ? repositories.value() : undefined
    },

    async readRepositories(search, signal) {
      const isCurrent = context.guard(agentId)
      const check = () => {
        if (signal.aborted || !isCurrent()) throw new Error('This agent view is no longer available.')
      }
      check()
      const value = await api.repositories
        .read({ organizationId, agentId, search: search ?? '', signal })
        .finally(check)
      if (!search) repositories.set(value)
      return value
    },

    async updateRepositories(change) {
      if (!repositories.value()?.can_manage) throw new Error('Repository access cannot be changed.')
      const isCurrent = context.guard(agentId)
      const value = await api.repositories.save({ organizationId, agentId, body: change })
      if (isCurrent()) repositories.set(value)
      return value
    },

    async updateIntegration(connectionId, enabled) {
      const page = integrations.value()
      const connection = page?.connections.find(({ id }) => id === connectionId)
      if (!page?.can_manage || !connection || !(connection.enabled || connection.can_enable)) {
        throw new Error('This app connection cannot be changed.')
      }
      const isCurrent = context.guard(agentId)
      const generation = connection.generation!
      await api.integrations.setEnabled({ organizationId, agentId, connectionId, enabled, generation })
      if (!isCurrent()) return
      await integrations.refetch().catch((cause: unknown) => {
        throw new Error('App access was saved, but the list could not be updated.', { cause })
      })
    },

    async updateSkill(name, enabled) {
      const value = skills.value()
      const skill = value?.skills.find((one) => one.name === name)
      if (!value?.can_manage || !skill?.can_configure) throw new Error('This skill cannot be changed.')
      const isCurrent = context.guard(agentId)
      const change = { name, enabled, version: value.version }
      const saved = await api.sidebar.updateSkill({ organizationId, agentId, body: change })
      if (isCurrent()) skills.set(saved)
    },

    async loadLibrary(cursor) {
      if (!cursor) return library.refetch()
      const isCurrent = context.guard(agentId)
      const [page] = await Promise.all([api.sidebar.library({ organizationId, agentId, cursor }), library.restored()])
      if (isCurrent()) library.set({ ...page, items: mergeById(library.value()?.items ?? [], page.items) })
    },

    async loadRoutines(cursor) {
      if (!cursor) return routines.refetch()
      const isCurrent = context.guard(agentId)
      const [page] = await Promise.all([api.sidebar.routines({ organizationId, agentId, cursor }), routines.restored()])
      if (isCurrent()) routines.set({ ...page, routines: mergeById(routines.value()?.routines ?? [], page.routines) })
    },

    async forget() {
      await Promise.all(lists.map((rows) => rows.forget()))
    },
  }
}
