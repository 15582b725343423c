import { PanelBackHeader } from '#ui/base/common/back-header.tsx'
import { Button } from '#ui/base/kit/button.tsx'
import { Callout } from '#ui/base/kit/callout.tsx'
import { Field } from '#ui/base/kit/field.tsx'
import { Skeleton } from '#ui/base/kit/skeleton.tsx'
import { Text } from '#ui/base/kit/text.tsx'
import { Textarea } from '#ui/base/kit/textarea.tsx'
import { WorkflowRunHistory } from '../run/run-history.tsx'
import type { WorkflowAccess } from '../run/run-store.ts'
import { WorkflowStepRows } from '../run/step-rows.tsx'
import { webAsset } from '../texts/web-asset.ts'
import type { AutomationControl, AutomationState } from './control.ts'
import { EventTriggerList } from './events.tsx'
import { AutomationRunForm } from './run-form.tsx'
import { ScheduleList, type TriggerSectionProps } from './schedules.tsx'

interface PartProps {
  control: AutomationControl
  state: AutomationState
}

/** One saved automation: what it does, what starts it, and how its runs went. */
export function AutomationDetail({ access, control, state }: PartProps & { access: WorkflowAccess }) {
  const { automation, selected, error, loading, saving, starting, loadingRuns, editing } = state
  return (
    <section aria-label="Automation" tabIndex={-1} className="flex flex-col gap-4 outline-none">
      <PanelBackHeader
        title={automation?.name ?? selected ?? ''}
        detail={automation && `Version ${automation.revision}`}
        label="saved automations"
        autoFocus
        onBack={control.back}
      />
      {error && (
        // Whoever pressed a button further down sees it too.
        <div className="sticky top-0 z-10 rounded-lg bg-bg">
          <Callout tone="danger" description={error} />
        </div>
      )}
      {!automation && loading && <Skeleton shape="block" height={160} aria-label="Loading automation" />}
      {automation &&
        (editing ? (
          <DefinitionEditor control={control} state={state} />
        ) : (
          <AutomationContent control={control} state={state} automation={automation} keptBy={access.signIn} />
        ))}
      <Runs access={access} state={state} control={control} />
      <Button
        variant="ghost"
        size="compact"
        flush="start"
        className="self-start"
        disabled={saving || starting || loading || loadingRuns || editing}
        focusableWhenDisabled
        onClick={control.refresh}
      >
        Refresh
      </Button>
    </section>
  )
}

interface ContentProps extends PartProps, Pick<TriggerSectionProps, 'automation' | 'keptBy'> {}

function AutomationContent({ control, state, automation, keptBy }: ContentProps) {
  const { loading, saving, starting, scheduleErrors, eventErrors } = state
  const { version, can_manage } = automation
  const { description } = version.definition
  const busy = saving || loading
  return (
    <>
      {typeof description === 'string' && description && (
        <Text as="p" tone="muted" breakWords className="text-ui-compact">
          {description}
        </Text>
      )}
      {can_manage && (
        <AutomationRunForm
          key={version.id}
          {...{ automation, keptBy }}
          starting={starting}
          busy={busy}
          onRun={control.runNow}
        >
          <Button size="compact-md" disabled={busy || starting} focusableWhenDisabled onClick={control.edit}>
            Edit definition
          </Button>
        </AutomationRunForm>
      )}
      <WorkflowStepRows rows={version.rows} assetUrl={webAsset} />
      <ScheduleList
        {...{ automation, keptBy, busy }}
        errors={scheduleErrors}
        onClearErrors={control.clearScheduleErrors}
        onChange={control.changeSchedule}
      />
      <EventTriggerList
        {...{ automation, keptBy, busy }}
        errors={eventErrors}
        onClearErrors={control.clearEventErrors}
        onChange={control.changeEvent}
      />
    </>
  )
}

function DefinitionEditor({ control, state: { automation, draft, isOutdated, saving } }: PartProps) {
  return (
    <form
      className="flex flex-col gap-3"
      onSubmit={(event) => {
        event.preventDefault()
        void control.save()
      }}
    >
      {isOutdated && (
        <Callout
          tone="warning"
          title="Somebody else saved a new version meanwhile"
          description="Saving puts your definition in its place. Cancel keeps theirs."
        >
          <Text as="div" mono breakWords className="mt-1.5 max-h-48 overflow-y-auto text-ui-sm whitespace-pre-wrap">
            {JSON.stringify(automation?.version.definition, null, 2)}
          </Text>
        </Callout>
      )}
      <Field label="Definition" description="Saving creates a new version. Existing runs keep their original version.">
        <Textarea
          minRows={12}
          maxRows={24}
          spellCheck={false}
          value={draft}
          disabled={saving}
          className="font-mono text-ui-sm"
          onValueChange={control.setDraft}
        />
      </Field>
      <div className="flex gap-2">
        <Button type="submit" variant="primary" size="compact-md" disabled={saving} focusableWhenDisabled>
          {saving ? 'Saving…' : 'Save version'}
        </Button>
        <Button variant="ghost" size="compact-md" disabled={saving} onClick={control.cancel}>
          Cancel
        </Button>
      </div>
    </form>
  )
}

function Runs({ access, control, state }: PartProps & { access: WorkflowAccess }) {
  const { runs, openedRun, runsError, loadingRuns } = state
  const listed = runs?.items ?? []
  const isListed = openedRun !== null && listed.some(({ id }) => id === openedRun.id)
  const shown = openedRun && !isListed ? [openedRun, ...listed] : listed
  return (
    <>
      {runsError && <Callout tone="danger" description={runsError} />}
      <WorkflowRunHistory access={access} runs={shown} title="Run history" openRunId={openedRun?.id ?? null} />
      {runs && shown.length === 0 && (
        <Text as="p" tone="muted" className="text-ui-compact">
          No runs yet.
        </Text>
      )}
      {runs?.pagination?.next && (
        <Button
          size="compact"
          className="self-start"
          disabled={loadingRuns}
          focusableWhenDisabled
          onClick={control.more}
        >
          Load older runs
        </Button>
      )}
    </>
  )
}
