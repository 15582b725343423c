import stableJson from 'fast-json-stable-stringify'
import { errorText, type FieldErrors, isAccessLost, isConflict, TavApiError } from '#shared/api-error.ts'
import { isObject, type JsonObject } from '#shared/checks.ts'
import { createSnapshotStore, type ReadableStore } from '#shared/snapshot-store.ts'
import { lastingValuesOf } from '#ui/base/common/kept-state.ts'
import type { CursorPage } from '#ui/state/api/records.ts'
import type { Automation, AutomationsPage, WorkflowRun, WorkflowRunsPage } from '#ui/state/api/workflow-records.ts'
import type { WorkflowAccess } from '../run/run-store.ts'
import { isSaved, type TriggerChange } from './change-bodies.ts'

export interface AutomationState {
  /** The saved automations are shown in place of the workflows. */
  readonly opened: boolean
  /** The key of the one that is shown; null while the list is. */
  readonly selected: string | null
  readonly catalog: AutomationsPage | null
  readonly automation: Automation | null
  readonly runs: WorkflowRunsPage | null
  readonly error: string | null
  readonly runsError: string | null
  readonly editing: boolean
  /** The definition as it is being written. */
  readonly draft: string
  /** Somebody else has saved another version since the draft was begun. */
  readonly isOutdated: boolean
  readonly saving: boolean
  readonly starting: boolean
  /** The run that was started here last. */
  readonly openedRun: WorkflowRun | null
  readonly scheduleErrors: FieldErrors | null
  readonly eventErrors: FieldErrors | null
  readonly loading: boolean
  readonly loadingRuns: boolean
}

export type ChangeResult = { readonly ok: true } | { readonly ok: false; readonly error: string }

export interface AutomationControl extends ReadableStore<AutomationState> {
  open(): void
  select(key: string): void
  back(): void
  refresh(): void
  more(): void
  edit(): void
  setDraft(text: string): void
  save(): Promise<void>
  cancel(): void
  /** Whether a run was started. */
  runNow(input: JsonObject): Promise<boolean>
  changeSchedule(change: TriggerChange): Promise<ChangeResult>
  changeEvent(change: TriggerChange): Promise<ChangeResult>
  clearScheduleErrors(): void
  clearEventErrors(): void
  /** Ends what is under way. It can be opened again. */
  dispose(): void
}

const closed: AutomationState = {
  opened: false,
  selected: null,
  catalog: null,
  automation: null,
  runs: null,
  error: null,
  runsError: null,
  editing: false,
  draft: '',
  isOutdated: false,
  saving: false,
  starting: false,
  openedRun: null,
  scheduleErrors: null,
  eventErrors: null,
  loading: false,
  loadingRuns: false,
}

type TriggerErrors = 'scheduleErrors' | 'eventErrors'

const overStatuses: ReadonlySet<unknown> = new Set(['succeeded', 'failed', 'cancelled'])

/** Nobody takes a run that ended so long ago for the one that they start now. */
const longOverMs = 10 * 60_000

const idle = { editing: false, saving: false, starting: false } as const
const unavailable: ChangeResult = {
  ok: false,
  error: 'Automation controls are unavailable. Refresh and try again.',
}

/** A definition that is being written, and the revision that it was begun on. */
interface Draft {
  readonly text: string
  readonly revision: number
}

const failureText = (error: unknown) => errorText(error, 'Could not load automations. Try again.')

/** The service has looked at the request and said no, so the next one is another. */
const isRefusal = (error: unknown): boolean =>
  error instanceof TavApiError && [400, 401, 403, 404, 409, 410, 422].includes(error.status)

function joinPages<Page extends CursorPage & { readonly items: readonly unknown[] }>(
  known: Page | null,
  next: Page,
  isFirst: boolean,
): Page {
  return known && !isFirst ? { ...next, items: [...known.items, ...next.items] } : next
}

function mayChangeSchedule(automation: Automation, { action, schedule_key = 'primary' }: TriggerChange): boolean {
  const schedule = automation.schedules.find(({ key }) => key === schedule_key)
  return action === 'save' ? automation.can_schedule : schedule?.[`can_${action}`] === true
}

function mayChangeEvent(automation: Automation, { action, subscription_key }: TriggerChange): boolean {
  const trigger = automation.event_triggers.find((one) => one.subscription_key === subscription_key)
  return action === 'save' ? automation.can_manage_events : trigger?.[`can_${action}`] === true
}

/** Half a definition, as somebody may have left it, is none. */
function isDefinitionOf({ version }: Automation, draft: string): boolean {
  try {
    return stableJson(version.definition) === stableJson(JSON.parse(draft))
  } catch {
    return false
  }
}

/** The saved automations of one agent: the list, and one of them with its runs. */
export function createAutomationControl({ api, call, signIn }: WorkflowAccess): AutomationControl {
  const store = createSnapshotStore(closed)
  const state = store.getSnapshot
  const update = (change: Partial<AutomationState>) => store.set({ ...state(), ...change })

  /** Moves when something else is shown: what began before counts for nothing then. */
  let generation = 0
  let load = new AbortController()
  let runsLoad = new AbortController()
  let startingIn: number | null = null
  /** What an editor could not save may stand there all the same. */
  let mayHaveSaved = false
  const keptBy = signIn ?? {}
  /** The request ids of starts whose answer was lost. The same start again gives the same run. */
  const starts = lastingValuesOf(keptBy)
  /** Definitions that are being written. */
  const drafts = lastingValuesOf(keptBy)
  const draftName = () => `definition:${state().automation?.id}`
  const keptDraft = () => drafts.get(draftName()) as Draft | undefined

  const invalidate = () => {
    generation++
    load.abort()
    runsLoad.abort()
  }
  const noteFailure = (error: unknown) => {
    if (!isAccessLost(error)) return
    invalidate()
    update({
      catalog: null,
      automation: null,
      runs: null,
      openedRun: null,
      ...idle,
      loading: false,
      loadingRuns: false,
    })
  }

  async function loadWith(read: (signal: AbortSignal) => Promise<Partial<AutomationState>>): Promise<void> {
    load.abort()
    const { signal } = (load = new AbortController())
    update({ loading: true })
    try {
      const change = await read(signal)
      if (!signal.aborted) update({ ...change, loading: false })
    } catch (error) {
      if (signal.aborted) return
      noteFailure(error)
      update({ error: failureText(error), loading: false })
    }
  }

  function loadList(cursor?: string): void {
    update({ error: null })
    void loadWith(async (signal) => {
      const page = await api.automations({ ...call, cursor, signal })
      return { catalog: joinPages(state().catalog, page, cursor === undefined) }
    })
  }

  async function loadRuns(automationKey: string, cursor?: string): Promise<void> {
    runsLoad.abort()
    const { signal } = (runsLoad = new AbortController())
    update({ loadingRuns: true, runsError: null })
    try {
      const page = await api.workflowRuns({ ...call, automationKey, cursor, signal })
      if (!signal.aborted) update({ runs: joinPages(state().runs, page, cursor === undefined), loadingRuns: false })
    } catch (error) {
      if (signal.aborted) return
      noteFailure(error)
      update({ runsError: failureText(error), loadingRuns: false })
    }
  }

  const loadAutomation = (automationKey: string) =>
    loadWith(async (signal) => ({ automation: await api.automation({ ...call, automationKey, signal }) }))

  function show(automationKey: string): void {
    mayHaveSaved = false
    update({ error: null, openedRun: null })
    void loadRuns(automationKey)
    void loadAutomation(automationKey)
  }

  /** Shows the list from its first page. */
  function showList(): void {
    update({ selected: null, catalog: null })
    loadList()
  }

  async function changeTrigger(
    change: TriggerChange,
    isAllowed: (automation: Automation) => boolean,
    errors: TriggerErrors,
    send: (automationKey: string) => Promise<Automation>,
  ): Promise<ChangeResult> {
    const { automation, selected, saving } = state()
    if (!automation || selected === null || saving || !isAllowed(automation)) return unavailable
    const isSave = change.action === 'save'
    const current = generation
    const finish = (changed: Automation): ChangeResult => {
      if (current === generation) {
        mayHaveSaved = false
        update({ automation: changed, saving: false })
      }
      return { ok: true }
    }
    update({ saving: true, error: null, [errors]: null })
    try {
      return finish(await send(selected))
    } catch (failure) {
      const isOvertaken = isSave && isConflict(failure)
      const newer = isOvertaken ? await api.automation({ ...call, automationKey: selected }).catch(() => null) : null
      // It was overtaken by itself: the answer to an earlier try was lost.
      if (newer && isSaved(newer, change)) return finish(newer)
      const error = failureText(failure)
      if (current === generation) {
        noteFailure(failure)
        mayHaveSaved ||= isSave
        update({ error, [errors]: failure instanceof TavApiError ? failure.errors : null, saving: false })
        // It may have counted without an answer, or somebody else was faster. An editor keeps what was typed.
        if (!isSave && !isAccessLost(failure)) void loadAutomation(selected)
      }
      return { ok: false, error }
    }
  }

  /** For an editor that opens or closes. It cannot be used during a read, so there is one only where it may bring news. */
  function clearErrors(errors: TriggerErrors): void {
    const { selected } = state()
    update({ error: null, [errors]: null })
    if (mayHaveSaved && selected !== null) void loadAutomation(selected)
    mayHaveSaved = false
  }

  /** What stands there in place of the known revision, and whether it is the draft: its answer may have been lost. */
  async function readNewer(automationKey: string, known: Automation, draft: string) {
    const automation = await api.automation({ ...call, automationKey })
    if (automation.revision === known.revision) return null
    return { automation, isDraft: isDefinitionOf(automation, draft) }
  }

  return {
    getSnapshot: store.getSnapshot,
    subscribe: store.subscribe,
    open() {
      invalidate()
      update({ opened: true })
      showList()
    },
    select(key) {
      invalidate()
      update({ selected: key, automation: null, runs: null, scheduleErrors: null, eventErrors: null, ...idle })
      show(key)
    },
    back() {
      invalidate()
      update({ ...idle, loading: false, loadingRuns: false })
      if (state().selected === null) update({ opened: false })
      else showList()
    },
    refresh() {
      const { selected } = state()
      if (selected === null) loadList()
      else show(selected)
    },
    more() {
      const { selected, runs, catalog } = state()
      const cursor = (selected === null ? catalog : runs)?.pagination?.next
      if (!cursor) return
      if (selected === null) loadList(cursor)
      else void loadRuns(selected, cursor)
    },
    edit() {
      const { automation } = state()
      if (!automation?.can_manage) return
      // A save that was never answered may have arrived after all.
      if (isDefinitionOf(automation, keptDraft()?.text ?? '')) drafts.delete(draftName())
      const left = keptDraft()
      const draft = left?.text ?? JSON.stringify(automation.version.definition, null, 2)
      update({ draft, editing: true, isOutdated: left !== undefined && left.revision !== automation.revision })
    },
    setDraft(text) {
      const { automation } = state()
      if (automation) drafts.set(draftName(), { text, revision: keptDraft()?.revision ?? automation.revision })
      update({ draft: text })
    },
    async save() {
      const { automation, selected, saving, draft } = state()
      if (!automation || selected === null || saving) return
      const current = generation
      const name = draftName()
      const finish = (changed: Automation) => {
        drafts.delete(name)
        if (current === generation) update({ automation: changed, editing: false, saving: false })
      }
      update({ saving: true, error: null })
      try {
        const definition: unknown = JSON.parse(draft)
        if (!isObject(definition)) throw new Error('Enter a JSON object.')
        const expectedRevision = automation.revision
        finish(await api.saveAutomation({ ...call, automationKey: selected, definition, expectedRevision }))
      } catch (error) {
        const newer = isConflict(error) ? await readNewer(selected, automation, draft).catch(() => null) : null
        if (newer?.isDraft) return finish(newer.automation)
        if (current !== generation) return
        noteFailure(error)
        if (!newer) return update({ error: failureText(error), saving: false })
        // Now the person knows, and the next save goes over it.
        if (!drafts.get(name)) drafts.set(name, { text: draft, revision: automation.revision })
        update({ automation: newer.automation, isOutdated: true, saving: false })
      }
    },
    cancel() {
      const { selected } = state()
      drafts.delete(draftName())
      update({ editing: false })
      if (selected !== null) show(selected)
    },
    async runNow(input) {
      const { automation, selected } = state()
      if (!automation?.can_run || selected === null || startingIn === generation) return false
      const current = generation
      const versionId = automation.version.id
      const runKey = `start:${stableJson([call.agentId, versionId, input])}`
      const listed = state().runs?.items ?? []
      const start = (requestId: unknown) => {
        starts.set(runKey, requestId)
        const body = { version_id: versionId, request_id: requestId, input }
        return api.runAutomation({ ...call, automationKey: selected, body })
      }
      startingIn = current
      update({ starting: true, error: null })
      try {
        let run = await start(starts.get(runKey) ?? crypto.randomUUID())
        // Whoever had the run of a lost answer before them, and over, wants another one.
        const isKnown =
          listed.some(({ id }) => id === run.id) || Date.now() - Date.parse(run.finished_at ?? '') > longOverMs
        if (overStatuses.has(run.status) && isKnown) run = await start(crypto.randomUUID())
        // Also when the person is elsewhere by now: the next start is a new one.
        starts.delete(runKey)
        if (current !== generation) return false
        update({ openedRun: run, starting: false })
        void loadRuns(selected)
        return true
      } catch (error) {
        if (isRefusal(error)) starts.delete(runKey)
        if (current !== generation) return false
        noteFailure(error)
        update({ error: failureText(error), starting: false })
        return false
      } finally {
        if (startingIn === current) startingIn = null
      }
    },
    changeSchedule: (body) =>
      changeTrigger(
        body,
        (automation) => mayChangeSchedule(automation, body),
        'scheduleErrors',
        (automationKey) => api.changeAutomationSchedule({ ...call, automationKey, body }),
      ),
    changeEvent: (body) =>
      changeTrigger(
        body,
        (automation) => mayChangeEvent(automation, body),
        'eventErrors',
        (automationKey) => api.changeAutomationEvent({ ...call, automationKey, body }),
      ),
    clearScheduleErrors: () => clearErrors('scheduleErrors'),
    clearEventErrors: () => clearErrors('eventErrors'),
    dispose: invalidate,
  }
}
