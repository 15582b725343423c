import { acceptedBy, anyText, count, httpsUrl, integerBetween, text, timestamp, z } from '../../schema.ts'
import { cardHead, explainsError, hasCardContent } from './head.ts'

const lineNumber = integerBetween(1, Number.MAX_SAFE_INTEGER)

const frame = z.strictObject({
  file: text(500),
  function: text(300).optional(),
  line: count.optional(),
  column: count.optional(),
  in_app: z.boolean().optional(),
  context: z
    .strictObject({ start_line: lineNumber, lines: z.array(anyText(500)).min(1).max(40), highlight: lineNumber })
    .refine(({ start_line, lines, highlight }) => highlight >= start_line && highlight < start_line + lines.length)
    .optional(),
  url: httpsUrl.optional(),
})
export type StackFrame = z.infer<typeof frame>

const stackTraceSpec = z
  .strictObject({
    ...cardHead,
    kind: z.literal('stacktrace'),
    symbolicated: z.boolean(),
    exception: z.strictObject({ type: text(200), message: anyText(2000), mechanism: text(120).optional() }),
    frames: z.array(frame).max(60),
    chained: z
      .array(z.strictObject({ type: text(200), message: anyText(2000), frames: z.array(frame).max(50) }))
      .max(5)
      .optional(),
    breadcrumbs: z
      .array(
        z.strictObject({
          time: timestamp,
          category: text(60),
          message: text(500),
          level: z.enum(['info', 'warning', 'error']).optional(),
        }),
      )
      .max(30)
      .optional(),
    suspect_commit: z
      .strictObject({ sha: text(64), author: text(120), message: text(300), url: httpsUrl.optional(), at: timestamp })
      .optional(),
    occurrences: z
      .strictObject({ events: count, users: count, first_seen: timestamp, last_seen: timestamp })
      .optional(),
  })
  .refine(explainsError)
  .refine((spec) => hasCardContent(spec, spec.frames.length > 0))
  .refine(({ symbolicated, suspect_commit }) => symbolicated || suspect_commit === undefined)
  .refine(({ symbolicated, frames, chained = [] }) =>
    [frames, ...chained.map((cause) => cause.frames)].flat().every((frame) => fitsSymbols(frame, symbolicated)),
  )
export type StackTraceSpec = z.infer<typeof stackTraceSpec>

/** Only frames that were mapped back to source can tell whose code they are and show it. */
function fitsSymbols({ in_app, context }: StackFrame, symbolicated: boolean): boolean {
  return symbolicated ? in_app !== undefined : in_app === undefined && context === undefined
}

export function validateStackTraceSpec(value: unknown): StackTraceSpec | null {
  return acceptedBy(stackTraceSpec, value)
}
