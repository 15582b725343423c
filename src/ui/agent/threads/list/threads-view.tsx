import { type ReactNode, useCallback, useEffect, useRef, useState, useSyncExternalStore } from 'react'
import { PanelBackHeader } from '#ui/base/common/back-header.tsx'
import { useMinuteClock } from '#ui/base/common/minute-clock.ts'
import { mergeClassNames } from '#ui/base/kit/core/merge-class-names.ts'
import { ScrollArea } from '#ui/base/kit/scroll-area.tsx'
import { Text } from '#ui/base/kit/text.tsx'
import type { AgentThread, AgentThreadsPage, LocalThread } from '#ui/state/api/clients/threads.ts'
import { useShell, useWorkspace } from '#ui/state/workspace-context.ts'
import { usePanelHost } from '../../panel/panel-host.ts'
import { LocalThreadView } from '../../relay/local-thread/local-thread-view.tsx'
import { NewThreadPopover, type NewThreadPopoverProps } from '../new-thread/new-thread-popover.tsx'
import { threadStarterFor } from '../new-thread/thread-starter.ts'
import { type ThreadRequest, threadRequest, threadToOpen } from '../thread-requests.ts'
import { AgentThreadPane } from '../thread/thread-pane.tsx'
import { archiveLocalThread } from './archive-local-thread.ts'
import { localFoldIds } from './computers-group.tsx'
import { newestThread } from './cloud-groups.ts'
import { focusThreadRow, keepRowFocus } from './focus-restore.ts'
import { threadDetailLine } from './row-words.ts'
import { ThreadsList } from './threads-list.tsx'
import { createThreadsStore } from './threads-store.ts'

function useThreads() {
  const { api } = useWorkspace()
  const { data, organizationId, agent } = usePanelHost()
  const [store] = useState(() => {
    const call = { organizationId, agentId: agent.id }
    const key = ['agent-threads', organizationId, agent.id]
    return createThreadsStore({
      read: (options) => api.conversations.threads({ ...call, conversationId: 'main', ...options }),
      move: (thread, isArchive, signal) =>
        archiveLocalThread(api.localThread({ ...call, threadId: thread.id }), isArchive, signal),
      remembered: data.queryClient.getQueryData<AgentThreadsPage>(key) ?? null,
      remember: (page) => data.queryClient.setQueryData(key, page),
    })
  })
  return [store, useSyncExternalStore(store.subscribe, store.getSnapshot)] as const
}

/** The view "Threads" of the side panel. The panel makes a new one for each agent. */
export function AgentThreads() {
  const { data, organizationId, agent, conversationId, openConversation, openLink } = usePanelHost()
  const viewerId = useShell(({ session }) => (session.state === 'signed_in' ? session.userId : null))
  const [store, state] = useThreads()
  const [opened, setOpened] = useState<AgentThread | null>(null)
  const [openedLocal, setOpenedLocal] = useState<LocalThread | null>(null)
  /** A thread that opened by itself does not take the focus. */
  const [uncalledId, setUncalledId] = useState<string | null>(null)
  const [isFormOpen, setIsFormOpen] = useState(false)
  const request = useSyncExternalStore(threadRequest.subscribe, threadRequest.getSnapshot)
  const [answered, setAnswered] = useState<ThreadRequest | null>(null)
  // The newest thread is only known after another look at the service.
  if (request !== answered && request?.agentId === agent.id && request.show !== 'newest') {
    setAnswered(request)
    setIsFormOpen(request.show === 'form')
    setOpened(request.show === 'form' ? null : request.show)
    setOpenedLocal(null)
  }
  useEffect(() => {
    const current = threadRequest.getSnapshot()
    if (current !== null && current === answered) threadRequest.set(null)
  }, [answered])
  useEffect(() => {
    if (request?.agentId !== agent.id || request.show !== 'newest') return
    const take = () => {
      const isWaiting = threadRequest.getSnapshot() === request
      if (isWaiting) threadRequest.set(null)
      return isWaiting
    }
    void store.reload().then((page) => {
      const newest = take() && newestThread(page)
      if (!newest) return
      setOpened(newest)
      setUncalledId(newest.id)
      setOpenedLocal(null)
    })
    // Whoever opens something else meanwhile, or leaves, is not called back from there.
    return () => void take()
  }, [request, agent.id, store, opened?.id, openedLocal?.id])
  const list = useRef<HTMLElement>(null)
  useEffect(() => keepRowFocus(list.current!), [])
  // The conversation in the centre has a composer of its own, and two would send the same draft twice.
  if (opened?.id === conversationId) setOpened(null)

  const openLinked = useCallback((agentId: string, id: string) => openConversation(id, agentId), [openConversation])
  const open = (thread: AgentThread) => (thread.id === conversationId ? openConversation(thread.id) : setOpened(thread))
  const close = () => {
    setOpened(null)
    setUncalledId(null)
    void store.reload()
    if (opened) focusThreadRow(opened.id, () => list.current)
  }
  const listed = opened && state.page?.threads.find(({ id }) => id === opened.id)
  // Deleted elsewhere, it is listed no longer, and still has its title.
  if (listed && listed !== opened) setOpened(listed)
  const shown = listed ?? opened
  const local = openedLocal && (state.page?.local_threads.find(({ id }) => id === openedLocal.id) ?? openedLocal)
  const closeLocal = () => {
    setOpenedLocal(null)
    void store.reload()
    if (!local) return
    const fold = localFoldIds[local.section === 'offline' ? 'offline' : 'done']
    focusThreadRow(local.id, () => document.getElementById(fold) ?? list.current)
  }
  return (
    <>
      <ScrollArea
        autoHide
        fade="end"
        // It stays, so that the way back leads to the same place.
        className={mergeClassNames('flex-1', (shown || local) && 'hidden')}
        contentClassName="px-3 pb-8"
      >
        <section ref={list} tabIndex={-1} aria-label={`Threads of ${agent.name}`} className="outline-none">
          <ThreadsList
            store={store}
            state={state}
            viewerId={viewerId}
            header={
              <Intro agentName={agent.name}>
                {viewerId !== null && (
                  <NewThread
                    viewerId={viewerId}
                    open={isFormOpen}
                    onOpenChange={setIsFormOpen}
                    onCreated={(id) => setOpened(threadToOpen(id))}
                    onStarted={store.reload}
                  />
                )}
              </Intro>
            }
            onOpen={open}
            onOpenLocal={setOpenedLocal}
          />
        </section>
      </ScrollArea>
      {local && viewerId !== null && (
        <LocalThreadView
          key={local.id}
          {...{ data, organizationId, viewerId }}
          agentId={agent.id}
          thread={local}
          onBack={closeLocal}
          onOpenLink={openLink}
        />
      )}
      {shown && !local && viewerId !== null && (
        <OpenThreadFrame thread={shown} autoFocus={shown.id !== uncalledId} onBack={close}>
          <AgentThreadPane
            key={shown.id}
            {...{ data, organizationId, agent, viewerId }}
            threadId={shown.id}
            execution={shown.execution}
            onOpenLink={openLink}
            onOpenThread={openLinked}
          />
        </OpenThreadFrame>
      )}
    </>
  )
}

interface NewThreadProps extends Pick<NewThreadPopoverProps, 'open' | 'onOpenChange' | 'onCreated'> {
  viewerId: string
  /** A thread was created, whichever form it was started in, and also when that was closed meanwhile. */
  onStarted: () => void
}

function NewThread({ viewerId, onStarted, ...props }: NewThreadProps) {
  const { api } = useWorkspace()
  const { data, organizationId, agent } = usePanelHost()
  const starter = threadStarterFor({ api, data, organizationId, agentId: agent.id, viewerId })
  useEffect(() => {
    let wasBusy = starter.getSnapshot().isBusy
    return starter.subscribe(() => {
      const { isBusy, error } = starter.getSnapshot()
      if (wasBusy && !isBusy && error === null) onStarted()
      wasBusy = isBusy
    })
  }, [starter, onStarted])
  return <NewThreadPopover starter={starter} organizationId={organizationId} origin={null} {...props} />
}

const Intro = ({ agentName, children }: { agentName: string; children: ReactNode }) => (
  <div className="flex items-center gap-3 px-2 pt-1 pb-2">
    <Text as="p" size="sm" tone="muted" breakWords className="min-w-0 flex-1 text-balance">
      {agentName} opens its own threads as it works. You can start one too.
    </Text>
    {children}
  </div>
)

function OpenThreadFrame({
  thread,
  autoFocus,
  onBack,
  children,
}: {
  thread: AgentThread
  autoFocus: boolean
  onBack: () => void
  children: ReactNode
}) {
  const now = useMinuteClock()
  const title = thread.title || 'New thread'
  return (
    <section aria-label={title} className="flex min-h-0 flex-1 flex-col">
      <div className="shrink-0 border-b border-line-faint px-3 pt-1 pb-2">
        <PanelBackHeader
          label="threads"
          title={title}
          detail={threadDetailLine(thread, now)}
          autoFocus={autoFocus}
          onBack={onBack}
        />
      </div>
      {children}
    </section>
  )
}
