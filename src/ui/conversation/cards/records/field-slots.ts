import type { RecordField } from '#shared/records/cards/records.ts'
import { fieldByRole } from './choose-layout.ts'

/** How soon a field is left out where room is short: the lowest number stays longest. */
export function fieldPriority({ priority, role }: Pick<RecordField, 'priority' | 'role'>): number {
  if (priority !== undefined) return priority
  if (role === 'subtitle') return 2
  return role === undefined || role === 'value' ? 3 : 1
}

export interface FieldSlots {
  title: RecordField | undefined
  id: RecordField | undefined
  subtitle: RecordField | undefined
  /** Beside the title of a wide list; what doesn't fit there stands below the title. */
  columns: RecordField[]
  wideMeta: RecordField[]
  /** On a line of their own in a narrow list; those of the second rank stand below the title. */
  narrow: RecordField[]
  narrowMeta: RecordField[]
  /** Not shown at all in a narrow list. */
  dropped: RecordField[]
}

const maxColumns = 4
const maxNarrow = 3

export function recordFieldSlots(fields: readonly RecordField[]): FieldSlots {
  const rest = fields.filter(({ role }) => role !== 'title' && role !== 'subtitle' && role !== 'id')
  const ranked = rest.toSorted((first, second) => fieldPriority(first) - fieldPriority(second))
  const columns = new Set(ranked.slice(0, maxColumns))
  const first = rest.filter((field) => fieldPriority(field) === 1)
  const narrow = first.slice(0, maxNarrow)
  const narrowMeta = rest.filter((field) => fieldPriority(field) === 2)
  return {
    title: fieldByRole(fields, 'title'),
    id: fieldByRole(fields, 'id'),
    subtitle: fieldByRole(fields, 'subtitle'),
    columns: rest.filter((field) => columns.has(field)),
    wideMeta: rest.filter((field) => !columns.has(field)),
    narrow,
    narrowMeta,
    dropped: rest.filter((field) => !narrow.includes(field) && !narrowMeta.includes(field)),
  }
}
