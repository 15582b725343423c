import { type ChartSpec, validateChartSpec } from './chart.ts'
import { type DiffSpec, validateDiffSpec } from './diff.ts'
import { type FunnelSpec, validateFunnelSpec } from './funnel.ts'
import { type RecordsSpec, validateRecordsSpec } from './records.ts'
import { type RunSpec, validateRunSpec } from './run.ts'
import { type StackTraceSpec, validateStackTraceSpec } from './stack-trace.ts'

/** The spec of any card that an agent can post; its `kind` tells which. */
export type DataCardSpec = ChartSpec | DiffSpec | FunnelSpec | RecordsSpec | RunSpec | StackTraceSpec
export type CardKind = DataCardSpec['kind']

const cardValidators: ReadonlyMap<unknown, (value: unknown) => DataCardSpec | null> = new Map(
  Object.entries({
    records: validateRecordsSpec,
    run: validateRunSpec,
    stacktrace: validateStackTraceSpec,
    diff: validateDiffSpec,
    funnel: validateFunnelSpec,
    chart: validateChartSpec,
  } satisfies { [Kind in CardKind]: (value: unknown) => Extract<DataCardSpec, { kind: Kind }> | null }),
)

export function validateCardSpec(kind: unknown, spec: unknown): DataCardSpec | null {
  return cardValidators.get(kind)?.(spec) ?? null
}
