import { lazy, type ReactNode, Suspense, useState, useSyncExternalStore } from 'react'
import { mergeClassNames } from '#ui/base/kit/core/merge-class-names.ts'
import { ErrorBoundary } from '#ui/base/kit/error-boundary.tsx'
import { VisuallyHidden } from '#ui/base/kit/text.tsx'
import { DocumentPlaceholder } from '#ui/conversation/documents/document-placeholder.tsx'
import { openDocuments } from '#ui/conversation/documents/frame/open-documents.ts'
import { useShowComputerProcesses } from '#ui/state/show-computer-processes.ts'
import { useEarlierView } from './earlier-view.ts'
import { HeaderSlotProvider } from '../panel/header-actions.tsx'
import { usePanelHost } from '../panel/panel-host.ts'
import { AgentPanelTabs } from './panel-tabs.tsx'
import { panelViews } from './panel-views.ts'
import { focusSetupRow, setupViewTransitions, SetupViewHeader } from '../panel/setup-list.tsx'
import { isSetupView, setupViews } from '../panel/setup-views.ts'
import type { InspectorViewKey, RememberedViews } from '../panel/views.ts'

const ShownDocument = lazy(async () => ({
  default: (await import('../documents/shown-document.tsx')).ShownDocument,
}))

export interface AgentInspectorProps {
  view: InspectorViewKey
  remembered: RememberedViews
}

/** The side panel of one agent. */
export function AgentInspector({ view, remembered }: AgentInspectorProps) {
  const { agent, documentPlace, showView, close } = usePanelHost()
  const document = useSyncExternalStore(openDocuments.subscribe, () =>
    documentPlace === null ? undefined : openDocuments.getSnapshot().get(documentPlace),
  )
  const hasProcesses = useShowComputerProcesses()
  const cameFrom = useEarlierView(agent.id, view)
  const View = panelViews[view]
  return (
    <>
      <VisuallyHidden as="h2" id={`agent-inspector-title-${agent.id}`}>
        {agent.name}
      </VisuallyHidden>
      {document && view === 'library' ? (
        <ErrorBoundary title="This document couldn’t open" onClose={() => openDocuments.close(document)}>
          <Suspense fallback={<DocumentPlaceholder />}>
            <ShownDocument document={document} />
          </Suspense>
        </ErrorBoundary>
      ) : (
        <AgentPanelTabs
          view={view}
          isOffered={(each) => each !== 'processes' || hasProcesses}
          remembered={remembered}
          onShow={showView}
          onClose={close}
        >
          <SetupFrame key={agent.id} view={view} cameFrom={cameFrom}>
            <ErrorBoundary key={view} title="This view couldn’t open">
              <View />
            </ErrorBoundary>
          </SetupFrame>
        </AgentPanelTabs>
      )}
    </>
  )
}

interface SetupFrameProps {
  view: InspectorViewKey
  cameFrom: InspectorViewKey | null
  children: ReactNode
}

/** Gives a view of Setup the way back to the list that it was opened from. */
function SetupFrame({ view, cameFrom, children }: SetupFrameProps) {
  const { agent, showView } = usePanelHost()
  const [slot, setSlot] = useState<Element | null>(null)
  if (view === 'setup')
    return <div className={cameFrom && isSetupView(cameFrom) ? setupViewTransitions.back : undefined}>{children}</div>
  if (!isSetupView(view)) return children
  const back = () => {
    showView('setup')
    focusSetupRow(agent.id, view)
  }
  return (
    <div key={view} className={mergeClassNames('flex flex-col gap-4 px-2', setupViewTransitions.forward)}>
      {/* The view that stands there at a start, or with another agent, leaves the focus where the person writes. */}
      <SetupViewHeader
        title={setupViews[view].title}
        takesFocus={cameFrom !== null}
        actions={<div ref={setSlot} className="contents" />}
        onBack={back}
      />
      <HeaderSlotProvider value={slot}>{children}</HeaderSlotProvider>
    </div>
  )
}
