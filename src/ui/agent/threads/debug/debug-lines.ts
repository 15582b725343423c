import type { PresentedMessage } from '#ui/state/conversation/types.ts'
import type { DebugEvent, DebugReport, DebugSnapshot } from './debug-report.ts'

const line = (id: string, text: string, at: string): PresentedMessage => ({
  id: `debug:${id}`,
  role: 'system',
  text: `Debug: ${text}`,
  created_at: at,
})

/** 1235 to "1k", 1500000 to "1.5m" */
function tokens(count: number): string {
  if (count >= 1_000_000) return `${(count / 1_000_000).toFixed(1).replace(/\.0$/, '')}m`
  return count >= 1000 ? `${Math.round(count / 1000)}k` : String(count)
}

/** The name and the beginning of the digest; other references stay as they are. */
function shortImage(image: string): string {
  const digest = /@sha256:([\da-f]{12})/.exec(image)?.[1]
  return digest ? `${image.split('@')[0]!.split('/').at(-1)}@${digest}` : image
}

const prefixed = (name: string, value: string | undefined) => (value ? `${name} ${value}` : null)

export function summaryOf({ session, runtime, release, controller }: DebugReport): string {
  const { contextUsedTokens: used, contextWindowTokens: size, ...diagnostics } = session?.diagnostics ?? {}
  const share = used !== undefined && size ? ` (${Math.round((100 * used) / size)}%)` : ''
  const { modelProvider, model } = diagnostics
  const state = runtime?.observed_state
  return [
    used !== undefined && `context ${tokens(used)}${size ? `/${tokens(size)}` : ''}${share}`,
    prefixed('model', modelProvider && model ? `${modelProvider}/${model}` : session?.model),
    prefixed('session', diagnostics.status),
    prefixed('runtime', runtime?.image && shortImage(runtime.image)),
    prefixed('pinned', runtime?.pinned_image && shortImage(runtime.pinned_image)),
    prefixed('gateway', state && `${state}${runtime.native_ready ? ', ready' : ''}`),
    prefixed('release', release?.source_sha?.slice(0, 10)),
    prefixed('controller', controller?.image && shortImage(controller.image)),
    prefixed('history unavailable:', session?.error),
    prefixed('last error:', diagnostics.lastRunError),
  ]
    .filter(Boolean)
    .join(' · ')
}

function eventLine(event: DebugEvent): PresentedMessage {
  const { type, boot_id: boot = '', run_id: run = '', status, stop_reason: reason, error, occurred_at: at } = event
  const id = `${type}:${boot}:${run}`
  if (type === 'gateway_started') return line(id, `gateway started${boot && ` (boot ${boot.slice(0, 8)})`}`, at)
  const details = [status, reason && `stop: ${reason}`].filter(Boolean).join(', ')
  return line(id, `run ${run.slice(0, 12)} ended${details && ` (${details})`}${error ? `. ${error}` : ''}`, at)
}

function linesOf(report: DebugReport): PresentedMessage[] {
  const events = report.events.toSorted((a, b) => Date.parse(a.occurred_at) - Date.parse(b.occurred_at)).map(eventLine)
  const summary = summaryOf(report)
  return summary ? [...events, line('summary', summary, report.generated_at)] : events
}

const timeOf = ({ created_at: at }: PresentedMessage) => (at ? Date.parse(at) : NaN)
const isDebugLine = ({ id }: PresentedMessage) => id.startsWith('debug:')

/** The conversation with what went on behind it, each line where it happened. */
export function withDebugLines(
  messages: readonly PresentedMessage[],
  { report, error }: DebugSnapshot,
): readonly PresentedMessage[] {
  const shown = [...messages]
  for (const each of report ? linesOf(report) : []) {
    const next = shown.findIndex((message) => !isDebugLine(message) && timeOf(message) > timeOf(each))
    shown.splice(next < 0 ? shown.length : next, 0, each)
  }
  const now = new Date().toISOString()
  if (error !== null) shown.push(line('error', `details unavailable: ${error}`, now))
  else if (!report) shown.push(line('loading', 'loading details', now))
  return shown
}
