import type { StackFrame, StackTraceSpec } from '#shared/records/cards/stack-trace.ts'
import { formatDuration } from '../format/numbers.ts'
import { formatRelativeTime } from '../format/times.ts'

/** "src/fares.ts:42:24" */
export function frameLocation({ file, line, column }: StackFrame): string {
  return [file, line, column].filter((part) => part !== undefined).join(':')
}

export function frameName({ function: name }: StackFrame): string {
  return name ?? '(anonymous)'
}

export type FrameRow =
  | { kind: 'frame'; frame: StackFrame; isTop: boolean }
  /** Frames in a row that aren't the team's own code. */
  | { kind: 'library'; frames: StackFrame[] }

/** The rows of a group whose frames tell whose code they are. The top one is where the team's own code threw. */
export function frameRows(frames: readonly StackFrame[]): FrameRow[] {
  const top = Math.max(
    0,
    frames.findIndex(({ in_app }) => in_app !== false),
  )
  const rows: FrameRow[] = []
  for (const [index, frame] of frames.entries()) {
    const last = rows.at(-1)
    if (frame.in_app !== false || index === top) rows.push({ kind: 'frame', frame, isTop: index === top })
    else if (last?.kind === 'library') last.frames.push(frame)
    else rows.push({ kind: 'library', frames: [frame] })
  }
  return rows
}

/** The package that a file belongs to, as far as its path tells. */
export function packageName(file: string): string | null {
  const inside = file.replace(/^.*(?:node_modules|site-packages|dist-packages)\//s, '')
  if (inside === file) {
    const address = /^[a-z][a-z\d+.-]*:\/\//i.test(file) ? URL.parse(file) : null
    if (address) return address.hostname || null
    if (file.startsWith('/')) return null
  }
  const segments = inside.split('/')
  return segments.slice(0, inside.startsWith('@') ? 2 : 1).join('/') || null
}

export function packageNames(frames: readonly StackFrame[]): string[] {
  const names = frames.map(({ file }) => packageName(file)).filter((name) => name !== null)
  return [...new Set(names)].slice(0, 3)
}

/** When the suspected change was made, and how long before the trouble began. */
export function describeCommitTime({ at }: { at: string }, { source, occurrences }: StackTraceSpec): string {
  const gap = occurrences ? Date.parse(occurrences.first_seen) - Date.parse(at) : -1
  const before = gap >= 0 ? `, ${formatDuration(gap)} before the first event` : ''
  return `committed it ${formatRelativeTime(at, source.read_at)}${before}`
}
