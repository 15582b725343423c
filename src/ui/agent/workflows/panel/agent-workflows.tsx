import { type ReactNode, useEffect, useState, useSyncExternalStore } from 'react'
import { blocksOf, DrawnWhenNear } from '#ui/base/common/drawn-when-near.tsx'
import { formatTimeFromNow } from '#ui/base/common/times.ts'
import { PanelBackHeader } from '#ui/base/common/back-header.tsx'
import { useMinuteClock } from '#ui/base/common/minute-clock.ts'
import { PanelRow } from '#ui/base/common/panel-row.tsx'
import { pollWhileVisible } from '#ui/base/common/poll-while-visible.ts'
import { Callout } from '#ui/base/kit/callout.tsx'
import { Archive, Workflow } from '#ui/base/kit/icons/registry.ts'
import { Separator } from '#ui/base/kit/separator.tsx'
import { Skeleton } from '#ui/base/kit/skeleton.tsx'
import { Text } from '#ui/base/kit/text.tsx'
import { createAutomationControl } from '../automations/control.ts'
import { SavedAutomations } from '../automations/saved-automations.tsx'
import { runNews, type WorkflowAccess } from '../run/run-store.ts'
import type { WorkflowModel } from '../model/build-steps.ts'
import { type WorkflowListRow, workflowListRows } from './list-rows.ts'
import { createWorkflowsStore, modelOf, type WorkflowsState } from './panel-store.ts'
import { RunStatusIcon } from './run-status-icon.tsx'
import { RunTotalsBlock } from './run-totals.tsx'
import { WorkflowView, workflowTitle } from './workflow-view.tsx'

const pollMs = 10_000

export interface AgentWorkflowsProps {
  access: WorkflowAccess
  /** When the agent has no workflows. */
  empty: ReactNode
  /** Stands under the list. */
  footer?: ReactNode
}

/** The workflows of one agent. Whoever shows them keys them by the agent. */
export function AgentWorkflows({ access, empty, footer }: AgentWorkflowsProps) {
  const [store] = useState(() => createWorkflowsStore(access))
  const [control] = useState(() => createAutomationControl(access))
  const state = useSyncExternalStore(store.subscribe, store.getSnapshot)
  const isSavedOpen = useSyncExternalStore(control.subscribe, () => control.getSnapshot().opened)
  const now = useMinuteClock()
  /** The row that the person went through last. On the way back the keyboard goes on from there. */
  const [leftThrough, setLeftThrough] = useState<string | null>(null)
  useEffect(() => pollWhileVisible(store.poll, pollMs), [store])
  useEffect(
    () =>
      runNews.subscribe(() => {
        const run = runNews.getSnapshot()
        if (run) store.receive(run)
      }),
    [store],
  )
  useEffect(() => {
    return () => {
      store.dispose()
      control.dispose()
    }
  }, [store, control])

  if (isSavedOpen) return <SavedAutomations access={access} control={control} />
  const rows = workflowListRows(state)
  const { selected, detail, detailError, totals, summaries, summariesError } = state
  if (selected !== null) {
    const summary = summaries?.workflows.find(({ path }) => path === selected)
    const known = detail ?? summary
    const title = known ? workflowTitle(known) : rows.find(({ path }) => path === selected)?.name
    return (
      <section key={selected} aria-label={detail ? title : 'Workflow'} className="flex flex-col gap-4">
        {/* It stays when the workflow arrives, and takes no focus again from whoever writes by then. */}
        <PanelBackHeader
          title={title ?? 'Workflow'}
          detail={detail && stepCountText(modelOf(detail))}
          label="workflows"
          autoFocus
          onBack={() => store.chooseWorkflow(null)}
        />
        {detailError && <Callout tone="danger" description={detailError} />}
        {detail && <WorkflowView {...{ store, state, detail, now }} />}
        {!detail && !detailError && <Skeleton shape="block" height={160} aria-label="Loading workflow" />}
        {!detail && detailError && totals && (
          <RunTotalsBlock
            totals={totals.workflows.find(({ workflow_path }) => workflow_path === selected)}
            days={totals.days}
            now={now}
          />
        )}
      </section>
    )
  }
  return (
    <WorkflowList
      state={state}
      rows={rows}
      now={now}
      leftThrough={leftThrough}
      onLeaveThrough={setLeftThrough}
      onOpen={store.chooseWorkflow}
      onOpenSaved={control.open}
      empty={summaries?.workflows.length === 0 && empty}
      isLoading={!summaries && summariesError === null}
      footer={footer}
    />
  )
}

interface WorkflowListProps {
  state: WorkflowsState
  rows: readonly WorkflowListRow[]
  now: number
  isLoading: boolean
  empty: ReactNode
  footer: ReactNode
  leftThrough: string | null
  onLeaveThrough: (rowId: string) => void
  onOpen: (path: string) => void
  onOpenSaved: () => void
}

const savedRow = 'workflow-row-saved'
const rowHeight = 58
const rowOf = (path: string) => `workflow-row:${path}`

function WorkflowList(props: WorkflowListProps) {
  const { state, rows, now, isLoading, empty, footer, leftThrough, onLeaveThrough, onOpen, onOpenSaved } = props
  useEffect(() => {
    if (leftThrough) document.getElementById(leftThrough)?.focus()
  }, [leftThrough])
  const leaveThrough = (rowId: string, open: () => void) => {
    onLeaveThrough(rowId)
    open()
  }
  return (
    <section aria-label="Automations" className="flex flex-col gap-2">
      <Text as="h2" size="heading" weight="semibold" className="px-2 py-1">
        Automations
      </Text>
      <PanelRow
        id={savedRow}
        icon={Archive}
        title="Saved automations"
        detail="Definitions and run history"
        onOpen={() => leaveThrough(savedRow, onOpenSaved)}
      />
      <Separator className="mx-2 w-auto" />
      {state.summariesError && <Callout tone="danger" description={state.summariesError} className="mx-2 w-auto" />}
      {isLoading && <Skeleton shape="block" height={144} aria-label="Loading workflows" className="mx-2 w-auto" />}
      {empty}
      {rows.length > 0 && (
        <div>
          {blocksOf(rows).map((block) => (
            <DrawnWhenNear
              key={block.start}
              height={block.rows.length * rowHeight}
              isNeeded={block.start === 0 || block.rows.some(({ path }) => rowOf(path) === leftThrough)}
            >
              {() =>
                block.rows.map((row) => (
                  <PanelRow
                    key={row.path}
                    id={rowOf(row.path)}
                    icon={Workflow}
                    title={row.name}
                    detail={detailOf(row, now)}
                    trailing={row.lastRun && <RunStatusIcon run={row.lastRun} />}
                    openIcon={row.lastRun ? null : undefined}
                    onOpen={() => leaveThrough(rowOf(row.path), () => onOpen(row.path))}
                  />
                ))
              }
            </DrawnWhenNear>
          ))}
        </div>
      )}
      {footer}
    </section>
  )
}

const stepCountText = ({ steps }: WorkflowModel) => (steps.length === 1 ? '1 step' : `${steps.length} steps`)

function detailOf({ lastRan, counted, description }: WorkflowListRow, now: number): string | null {
  const time = formatTimeFromNow(lastRan, now)
  return time ? [`Last ran ${time}`, counted].filter(Boolean).join(' · ') : description
}
