import { useSyncExternalStore } from 'react'
import { PanelBackHeader } from '#ui/base/common/back-header.tsx'
import { PanelRow } from '#ui/base/common/panel-row.tsx'
import { Button } from '#ui/base/kit/button.tsx'
import { Callout } from '#ui/base/kit/callout.tsx'
import { EmptyState } from '#ui/base/kit/empty-state.tsx'
import { Skeleton } from '#ui/base/kit/skeleton.tsx'
import type { WorkflowAccess } from '../run/run-store.ts'
import { AutomationDetail } from './automation-detail.tsx'
import type { AutomationControl } from './control.ts'

export interface SavedAutomationsProps {
  access: WorkflowAccess
  control: AutomationControl
}

/** The saved automations of an agent, or the one that was chosen. */
export function SavedAutomations({ access, control }: SavedAutomationsProps) {
  const state = useSyncExternalStore(control.subscribe, control.getSnapshot)
  if (state.selected !== null) {
    return <AutomationDetail key={state.selected} access={access} control={control} state={state} />
  }
  const { catalog, error, loading } = state
  return (
    <section aria-label="Saved automations" className="flex flex-col gap-3">
      <PanelBackHeader title="Saved automations" label="workflows" autoFocus onBack={control.back} />
      {error && <Callout tone="danger" description={error} />}
      {!catalog && loading && <Skeleton shape="block" height={96} aria-label="Loading automations" />}
      {catalog?.items.length === 0 && (
        <EmptyState size="sm" description="No saved automations. Ask the agent to propose a repeatable task." />
      )}
      <div>
        {catalog?.items.map(({ id, key, name, revision }) => (
          <PanelRow key={id} title={name} detail={`Version ${revision}`} onOpen={() => control.select(key)} />
        ))}
      </div>
      <div className="flex gap-2">
        <Button
          variant="ghost"
          size="compact"
          flush="start"
          disabled={loading}
          focusableWhenDisabled
          onClick={control.refresh}
        >
          Refresh
        </Button>
        {catalog?.pagination?.next && (
          <Button size="compact" disabled={loading} focusableWhenDisabled onClick={control.more}>
            Load more
          </Button>
        )}
      </div>
    </section>
  )
}
