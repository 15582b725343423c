import { dequal } from 'dequal/lite'
import { isObject, type JsonObject } from '#shared/checks.ts'
import type {
  Automation,
  AutomationSchedule,
  EventTrigger,
  RunBudgets,
  ScheduleSpec,
} from '#ui/state/api/workflow-records.ts'

export type TriggerAction = 'save' | 'pause' | 'resume' | 'remove'
export type TriggerChange = JsonObject & { readonly action: TriggerAction }

/** An object that somebody wrote as JSON, or what is wrong with the text. */
export function parseJsonObject(text: string, notJson: string): { value: JsonObject } | { error: string } {
  try {
    const value: unknown = JSON.parse(text)
    return isObject(value) ? { value } : { error: 'Enter a JSON object.' }
  } catch {
    return { error: notJson }
  }
}

export const formatJson = (value: JsonObject): string => JSON.stringify(value, null, 2)

export const numberText = (value: number | null | undefined): string =>
  value === undefined || value === null ? '' : String(value)

const numberOf = (text: string): number | null => (text.trim() === '' ? null : Number(text))

/** The run limits as the texts of their fields. */
export interface RunLimitsDraft {
  readonly run_budget_usd: string
  readonly run_budget_seconds: string
  readonly budget_usd: string
  readonly budget_period: string
}

export const limitsDraft = (budgets: RunBudgets = {}): RunLimitsDraft => ({
  run_budget_usd: numberText(budgets.run_budget_usd),
  run_budget_seconds: numberText(budgets.run_budget_seconds),
  budget_usd: numberText(budgets.budget_usd),
  budget_period: budgets.budget_period ?? '',
})

/** A field that is left blank has its default. */
const budgetsOf = (draft: RunLimitsDraft): RunBudgets => ({
  run_budget_usd: numberOf(draft.run_budget_usd),
  run_budget_seconds: numberOf(draft.run_budget_seconds),
  budget_usd: numberOf(draft.budget_usd),
  budget_period: draft.budget_period || null,
})

export interface ScheduleDraft {
  readonly key: string
  readonly type: 'interval' | 'cron'
  readonly minutes: string
  readonly expression: string
  readonly timezone: string
  readonly conversationId: string
  readonly input: string
  readonly limits: RunLimitsDraft
}

/** "primary", then the first "schedule-2" that is free. */
export function freeScheduleKey(schedules: readonly Pick<AutomationSchedule, 'key'>[]): string {
  const taken = new Set(schedules.map(({ key }) => key))
  if (!taken.has('primary')) return 'primary'
  let number = 2
  while (taken.has(`schedule-${number}`)) number++
  return `schedule-${number}`
}

/** Seconds and minutes divide into each other with an error far behind the point. */
const rounded = (value: number): number => Math.round(value * 1000) / 1000

export function scheduleDraft(
  schedule: AutomationSchedule | null,
  schedules: readonly AutomationSchedule[],
): ScheduleDraft {
  const { type, seconds, expression, timezone } = schedule?.schedule ?? { type: 'interval' }
  const isCron = type === 'cron'
  return {
    key: schedule?.key ?? freeScheduleKey(schedules),
    type: isCron ? 'cron' : 'interval',
    minutes: !isCron && typeof seconds === 'number' ? String(seconds / 60) : '15',
    expression: (isCron && expression) || '0 9 * * 1-5',
    timezone: (isCron && timezone) || 'UTC',
    conversationId: schedule?.conversation_id ?? 'main',
    input: formatJson(schedule?.input ?? {}),
    limits: limitsDraft(schedule?.budgets),
  }
}

function specOf({ type, minutes, expression, timezone }: ScheduleDraft, before: ScheduleSpec | undefined): JsonObject {
  if (type === 'cron') return { type, expression, timezone }
  const anchor = before?.type === 'interval' ? before.anchor : undefined
  return { type, seconds: rounded(Number(minutes) * 60), ...(anchor !== undefined && { anchor }) }
}

export function scheduleSave(
  automation: Automation,
  schedule: AutomationSchedule | null,
  draft: ScheduleDraft,
  input: JsonObject,
): TriggerChange {
  return {
    action: 'save',
    schedule_key: draft.key,
    expected_revision: schedule?.revision ?? null,
    settings: {
      version_id: automation.version.id,
      schedule: specOf(draft, schedule?.schedule),
      input,
      conversation_id: draft.conversationId,
      budgets: budgetsOf(draft.limits),
    },
  }
}

export const scheduleAction = (
  action: Exclude<TriggerAction, 'save'>,
  schedule: AutomationSchedule,
): TriggerChange => ({
  action,
  schedule_key: schedule.key,
  expected_revision: schedule.revision,
})

export interface EventDraft {
  readonly subscriptionKey: string
  readonly dailyLimit: string
  readonly input: string
  readonly limits: RunLimitsDraft
}

export const eventDraft = (trigger: EventTrigger | null, subscriptionKey = ''): EventDraft => ({
  subscriptionKey: trigger?.subscription_key ?? subscriptionKey,
  dailyLimit: numberText(trigger?.daily_limit),
  input: formatJson(trigger?.input ?? {}),
  limits: limitsDraft(trigger?.budgets),
})

export function eventSave(
  automation: Automation,
  trigger: EventTrigger | null,
  draft: EventDraft,
  input: JsonObject,
): TriggerChange {
  const dailyLimit = numberOf(draft.dailyLimit)
  return {
    action: 'save',
    subscription_key: draft.subscriptionKey,
    expected_revision: trigger?.revision ?? null,
    settings: {
      version_id: automation.version.id,
      input,
      budgets: budgetsOf(draft.limits),
      ...(dailyLimit !== null && { daily_limit: dailyLimit }),
    },
  }
}

export const eventAction = (action: Exclude<TriggerAction, 'save'>, trigger: EventTrigger): TriggerChange => ({
  action,
  subscription_key: trigger.subscription_key,
  expected_revision: trigger.revision,
})

/** The service may have added to a schedule what the person left to it. */
const holds = (stored: unknown, sent: unknown): boolean =>
  isObject(stored) &&
  isObject(sent) &&
  Object.entries(sent).every(([name, value]) =>
    name === 'schedule' ? holds(stored[name], value) : dequal(stored[name], value),
  )

/** Whether the schedule or event that is to be saved stands there just so. */
export function isSaved(automation: Automation, { schedule_key, subscription_key, settings }: TriggerChange): boolean {
  const schedule = automation.schedules.find(({ key }) => key === schedule_key)
  const trigger = automation.event_triggers.find((one) => one.subscription_key === subscription_key)
  if ((schedule ?? trigger)?.version_number !== automation.revision) return false
  const stored = schedule
    ? scheduleSave(automation, schedule, scheduleDraft(schedule, []), schedule.input)
    : eventSave(automation, trigger!, eventDraft(trigger!), trigger!.input)
  return holds(stored.settings, settings)
}
