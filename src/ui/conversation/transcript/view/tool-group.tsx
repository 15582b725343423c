import { useLayoutEffect, useRef, useSyncExternalStore } from 'react'
import type { ToolActivityPart } from '#shared/records/message-part.ts'
import { DotGridSpinner } from '#ui/base/common/dot-grid-spinner.tsx'
import { Callout } from '#ui/base/kit/callout.tsx'
import { CollapsiblePanel, CollapsibleRoot, CollapsibleTrigger } from '#ui/base/kit/collapsible.tsx'
import { mergeClassNames } from '#ui/base/kit/core/merge-class-names.ts'
import { focusOutlineInside } from '#ui/base/kit/core/states.ts'
import { Icon } from '#ui/base/kit/icon.tsx'
import { iconRegistry } from '#ui/base/kit/icons/registry.ts'
import { ScrollArea } from '#ui/base/kit/scroll-area.tsx'
import { Text, VisuallyHidden } from '#ui/base/kit/text.tsx'
import { summarizeTools } from '../model/tool-summary.ts'
import { appToolDetail, toolLineLabel } from '../model/tool-wording.ts'
import { ToolkitLogo, ToolStatusGlyph } from './tool-status.tsx'
import { useTranscript } from './transcript-context.ts'

type Tools = readonly ToolActivityPart[]

/** What an agent did between two texts: one line that opens into the single steps. */
export function ToolGroup({ tools }: { tools: Tools }) {
  const { expandedTools } = useTranscript()
  const isOpen = useSyncExternalStore(expandedTools.subscribe, () =>
    tools.some(({ tool_call_id }) => expandedTools.getSnapshot().has(tool_call_id)),
  )
  const toggle = (open: boolean) => {
    const own = new Set(tools.map(({ tool_call_id }) => tool_call_id))
    const others = expandedTools.getSnapshot().difference(own)
    expandedTools.set(open ? others.union(own) : others)
  }
  const warnings = [...new Set(tools.flatMap(({ resource_warnings = [] }) => resource_warnings))].slice(-4)
  return (
    <div className="min-w-0">
      <CollapsibleRoot open={isOpen} onOpenChange={toggle}>
        <CollapsibleTrigger
          variant="inline"
          className={mergeClassNames(
            '-mx-1.5 min-h-6 max-w-[calc(100%+12px)] gap-1.5 px-1.5 text-ui-compact',
            focusOutlineInside,
          )}
        >
          <GroupLine tools={tools} />
          <Icon
            icon={iconRegistry.ChevronRight}
            size="xs"
            className="transition-[rotate] duration-200 ease-ui-out group-data-panel-open/trigger:rotate-90 motion-reduce:transition-none"
          />
        </CollapsibleTrigger>
        <CollapsiblePanel timing="transcript">
          <ToolList tools={tools} />
        </CollapsiblePanel>
      </CollapsibleRoot>
      {warnings.length > 0 && (
        <Callout
          role="status"
          tone="warning"
          icon={iconRegistry.TriangleAlert}
          title="Sandbox resources"
          description={warnings.map((warning) => (
            <p key={warning}>{warning}</p>
          ))}
          className="my-1"
        />
      )}
    </div>
  )
}

function GroupLine({ tools }: { tools: Tools }) {
  const { appLogoSource } = useTranscript()
  const apps = new Map(tools.flatMap(({ app, app_name }) => (app ? [[app, app_name ?? app]] : [])))
  const failed = tools.filter(({ status }) => status === 'failed').length
  return (
    <>
      {tools.some(({ status }) => status === 'running') && <DotGridSpinner />}
      {[...apps.keys()].slice(0, 3).map((app) => (
        <ToolkitLogo key={app} toolkit={app} source={appLogoSource} />
      ))}
      <span className="truncate">
        {summarizeTools(tools)}
        {failed > 0 && ` · ${failed} failed`}
        {apps.size > 0 && <VisuallyHidden> in {[...apps.values()].join(', ')}</VisuallyHidden>}
      </span>
    </>
  )
}

function ToolList({ tools }: { tools: Tools }) {
  const viewport = useRef<HTMLDivElement>(null)
  const lastCall = tools.at(-1)?.tool_call_id
  const runningTools = tools.some(({ status }) => status === 'running') ? tools : null
  useLayoutEffect(() => {
    viewport.current?.scrollTo({ top: viewport.current.scrollHeight, behavior: 'instant' })
  }, [tools.length, lastCall, runningTools])
  return (
    <ScrollArea autoHide fade="both" viewportProps={{ ref: viewport }} viewportClassName="h-auto max-h-48">
      <ul className="flex flex-col gap-1 py-1">
        {tools.map((tool, index) => (
          // The steps are of several messages, and their ids differ only within one.
          <li key={index} className="flex min-w-0 gap-2 text-ui-compact text-fg-muted">
            <span className="flex h-5 w-icon-sm shrink-0 items-center justify-center">
              <StepIcon tool={tool} />
            </span>
            <span className="min-w-0">
              <ToolLine tool={tool} />
              {tool.error && (
                <Text as="span" size="sm" tone="danger" breakWords className="block">
                  {tool.error}
                </Text>
              )}
            </span>
          </li>
        ))}
      </ul>
    </ScrollArea>
  )
}

function StepIcon({ tool: { status, app } }: { tool: ToolActivityPart }) {
  const { appLogoSource } = useTranscript()
  const glyph = <ToolStatusGlyph status={status} />
  return status === 'completed' && app ? <ToolkitLogo toolkit={app} source={appLogoSource} fallback={glyph} /> : glyph
}

const spokenStatus: Partial<Record<ToolActivityPart['status'], string>> = { failed: ', failed', running: ', running' }

function ToolLine({ tool }: { tool: ToolActivityPart }) {
  const inApp = appToolDetail(tool)
  if (inApp) {
    return (
      <span title={inApp} className="block truncate">
        {inApp}
        <VisuallyHidden>{spokenStatus[tool.status]}</VisuallyHidden>
      </span>
    )
  }
  const { app_name, detail } = tool
  return (
    <span className="flex min-w-0 items-baseline gap-2">
      <span className="shrink-0">
        {toolLineLabel(tool)}
        {app_name && <VisuallyHidden inline> in {app_name}</VisuallyHidden>}
      </span>
      {detail && (
        <code title={detail} className="truncate font-mono text-ui-sm text-fg-subtle">
          {detail}
        </code>
      )}
    </span>
  )
}
