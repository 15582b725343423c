import { useMemo } from 'react'
import { useShell } from '#ui/state/workspace-context.ts'
import { useBrowserAside } from '../browser/browser-context.ts'
import { useOpenLink } from '../browser/document-links.ts'
import { openSubagent } from '../side-panel/open-threads.ts'
import { canShowSidePanel } from '../side-panel/side-panel.ts'
import { useSidePanel } from '../side-panel/side-panel-context.ts'
import { ActivityFrame, type ActivityFrameProps } from './activity-frame.tsx'
import { ActivityPanel, type ActivityPanelProps } from './activity-panel.tsx'
import type { ActivityThread } from './activity-records.ts'
import type { ActivityScope } from './read-activity.ts'
import type { SubagentActivity } from './subagent-tracker.ts'
import { useActivitySnapshot } from './use-activity-snapshot.ts'

export interface AgentActivityPopoverProps
  extends ActivityFrameProps, Pick<ActivityPanelProps, 'active' | 'running' | 'agentName' | 'viewOpener'> {
  scope: ActivityScope
  conversationId: string
  subagents: SubagentActivity | undefined
}

export function AgentActivityPopover({
  open,
  pinned,
  takesFocus,
  trigger,
  onClose,
  ...content
}: AgentActivityPopoverProps) {
  return (
    <ActivityFrame {...{ open, pinned, takesFocus, trigger, onClose }}>
      <Content {...content} onChosen={pinned ? undefined : onClose} />
    </ActivityFrame>
  )
}

type ContentProps = Omit<AgentActivityPopoverProps, keyof ActivityFrameProps> & {
  onChosen: (() => void) | undefined
}

function Content({ scope, conversationId, subagents, onChosen, viewOpener, ...props }: ContentProps) {
  const { agentId } = scope
  const sidePanel = useSidePanel()
  const browser = useBrowserAside()
  const hasBrowser = useShell(canShowSidePanel)
  const openLink = useOpenLink()
  const model = useShell(({ conversation }) => {
    const record = conversation?.conversation
    const used = record?.model ?? record?.default_model
    return used?.label ?? used?.model
  })
  const snapshot = useActivitySnapshot(scope, conversationId, subagents, `${props.active} ${props.running}`)
  const actions = useMemo(() => {
    const after =
      <Values extends unknown[]>(action: (...values: Values) => void) =>
      (...values: Values) => {
        onChosen?.()
        action(...values)
      }
    return {
      viewOpener: (view: Parameters<typeof viewOpener>[0]) => {
        const open = viewOpener(view)
        return open && after(open)
      },
      onOpenSubagent: after((thread: ActivityThread) => openSubagent(sidePanel, agentId, thread)),
      onOpenLink: after(openLink),
      onOpenBrowser: hasBrowser ? after(() => browser.open('button')) : undefined,
    }
  }, [sidePanel, browser, hasBrowser, agentId, viewOpener, onChosen, openLink])
  return <ActivityPanel {...props} {...actions} model={model} snapshot={snapshot} />
}
