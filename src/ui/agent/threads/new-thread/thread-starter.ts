import { errorText } from '#shared/api-error.ts'
import { text as asText } from '#shared/readers.ts'
import { createSnapshotStore, type ReadableStore } from '#shared/snapshot-store.ts'
import type { ApiClient } from '#ui/state/api/api-client.ts'
import { type ComputeChoices, computeChoices } from '#ui/state/api/compute-records.ts'
import type { ComputeStore, WorkspaceCache } from '#ui/state/cache/types.ts'
import { joinParagraphs } from '#ui/state/conversation/messages.ts'
import { addComputers, type NewThreadRequest, withoutProject } from '../places/choose-place.ts'
import { readAttempt, type ThreadAttempt } from './attempt.ts'
import { startConversationThread } from './start-thread.ts'

export interface StarterState {
  readonly text: string
  readonly choices: ComputeChoices | null
  readonly isLoading: boolean
  /** A thread whose creation is not confirmed, or that nobody has opened yet. */
  readonly attempt: ThreadAttempt | null
  /** A thread is being started, or an attempt given up. */
  readonly isBusy: boolean
  readonly error: string | null
}

/** The new threads of one agent. What is under way here goes on when the form is closed. */
export interface ThreadStarter extends ReadableStore<StarterState> {
  write(text: string): void
  loadChoices(cursor?: string): Promise<void>
  forgetProject(deviceId: string, projectId: string): void
  /** Gives the thread's id; null when it was not created. */
  start(body: NewThreadRequest): Promise<string | null>
  startOver(): Promise<void>
}

interface StarterOptions {
  readonly api: Pick<ApiClient, 'conversations'>
  readonly data: Pick<WorkspaceCache, 'retainFirstMessage' | 'unfinished'>
  readonly store: ComputeStore
  readonly organizationId: string
  readonly agentId: string
  readonly viewerId: string
}

function createThreadStarter({
  api: { conversations },
  data,
  store: saved,
  organizationId,
  agentId,
  viewerId,
}: StarterOptions): ThreadStarter {
  const call = { organizationId, agentId }
  const begun = readAttempt(saved.read())
  const keptAs = `new-thread:${agentId}`
  const left = asText(data.unfinished.get(keptAs)) ?? ''
  const store = createSnapshotStore<StarterState>({
    // The message of an attempt is in no field.
    text: left.trim() === begun?.body.message ? '' : left,
    choices: computeChoices(saved.readChoices()) ?? null,
    isLoading: false,
    attempt: begun,
    isBusy: false,
    error: null,
  })
  const change = (update: Partial<StarterState>) => {
    store.set({ ...store.getSnapshot(), ...update })
    if (update.text) data.unfinished.set(keptAs, update.text)
    else if (update.text === '') data.unfinished.delete(keptAs)
  }
  const giveBack = ({ body }: ThreadAttempt) => joinParagraphs([body.message, store.getSnapshot().text])

  function keepChoices(choices: ComputeChoices): void {
    change({ choices })
    // They are only there to be shown at once the next time.
    saved.writeChoices(choices).catch(() => undefined)
  }

  return {
    getSnapshot: store.getSnapshot,
    subscribe: store.subscribe,
    write: (text) => change({ text }),

    async loadChoices(cursor) {
      const { isLoading, isBusy } = store.getSnapshot()
      if (isLoading) return
      // The attempt that is under way shows as such.
      const isAttemptRead = !cursor && !isBusy
      change({ isLoading: true, error: null, ...(isAttemptRead && { attempt: readAttempt(saved.read()) }) })
      try {
        const next = await conversations.compute({ ...call, cursor })
        const { choices } = store.getSnapshot()
        keepChoices(cursor && choices ? addComputers(choices, next) : next)
      } catch (error) {
        change({ error: errorText(error, 'Could not load where threads can run.') })
      }
      change({ isLoading: false })
    },

    forgetProject(deviceId, projectId) {
      const { choices } = store.getSnapshot()
      if (choices) keepChoices(withoutProject(choices, deviceId, projectId))
    },

    async start(body) {
      if (store.getSnapshot().isBusy) return null
      change({ isBusy: true, error: null })
      try {
        const id = await startConversationThread({
          api: conversations,
          ...call,
          store: saved,
          body,
          async created(threadId, first, text) {
            if (!first) return
            const message = { ...first, key: first.key ?? '', text }
            await data.retainFirstMessage(agentId, threadId, message, viewerId)
          },
        })
        const { text, attempt } = store.getSnapshot()
        // What was written beside a saved attempt is the next thread.
        change({ isBusy: false, attempt: null, text: attempt ? text : '' })
        return id
      } catch (error) {
        const before = store.getSnapshot().attempt
        const attempt = readAttempt(saved.read())
        change({
          isBusy: false,
          attempt,
          error: errorText(error, 'Could not start the thread.'),
          // The message of an attempt is in no field.
          text: attempt
            ? before
              ? store.getSnapshot().text
              : ''
            : before
              ? giveBack(before)
              : store.getSnapshot().text,
        })
        return null
      }
    },

    async startOver() {
      const { isBusy, attempt } = store.getSnapshot()
      if (isBusy || !attempt) return
      change({ isBusy: true, error: null })
      try {
        await saved.write(null)
        change({ isBusy: false, attempt: null, ...(attempt.createdId === null && { text: giveBack(attempt) }) })
      } catch (error) {
        change({ isBusy: false, error: errorText(error, 'Could not clear the saved attempt.') })
      }
    },
  }
}

const starters = new WeakMap<WorkspaceCache, Map<string, ThreadStarter>>()

/** One for each agent of a signed-in workspace, whoever shows the form. */
export function threadStarterFor({
  data,
  ...options
}: Omit<StarterOptions, 'store' | 'data'> & { readonly data: WorkspaceCache }): ThreadStarter {
  const ofWorkspace = starters.getOrInsertComputed(data, () => new Map())
  // An agent that was away for a while is another one to its store.
  const key = JSON.stringify([options.agentId, data.viewGeneration(options.agentId)])
  return ofWorkspace.getOrInsertComputed(key, () =>
    createThreadStarter({ ...options, data, store: data.computeStore(options.agentId) }),
  )
}
