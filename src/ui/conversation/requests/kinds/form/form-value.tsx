import type { ReactNode } from 'react'
import { type FormField, type FormValue, isEmptyFormValue } from '#shared/records/form-field.ts'
import { AgentMarkdown } from '../../../markdown/agent-markdown.tsx'
import { missingValue } from '../../../cards/format/field-value.ts'
import { formatUnitValue } from '../../../cards/format/numbers.ts'
import { formatCalendarDate } from '../../../cards/format/times.ts'
import { CardInitials, CardPill } from '../../../cards/kit/marks.tsx'
import { formatFormDateTime } from './form-dates.ts'
import { isPerson, pickedOption, unitOf } from './form-model.ts'

/** A value as one line of text. */
export function formValueText(field: FormField, value: FormValue, readAt: string): string {
  if (isEmptyFormValue(value) || value === null) return missingValue
  const labelOf = (text: string) => field.options?.find((option) => option.value === text)?.label ?? text
  if (Array.isArray(value)) return value.map(labelOf).join(', ')
  if (isPerson(value)) return value.person
  if (typeof value === 'boolean') return value ? 'Yes' : 'No'
  if (typeof value === 'number') return formatUnitValue(value, unitOf(field))
  if (field.type === 'date') return formatCalendarDate(value, readAt)
  if (field.type === 'datetime') return formatFormDateTime(value, readAt)
  return labelOf(value)
}

/** A value that can only be read. */
export function FormValueView({
  field,
  value,
  readAt,
}: {
  field: FormField
  value: FormValue
  readAt: string
}): ReactNode {
  const text = formValueText(field, value, readAt)
  if (text === missingValue) return <span className="card-quiet">{text}</span>
  if (field.type === 'markdown') return <AgentMarkdown text={text} allowRemoteImages={false} className="form-well" />
  if (field.type === 'longtext') return <p className="form-well whitespace-pre-wrap">{text}</p>
  if (field.type === 'labels' && Array.isArray(value))
    return (
      <span className="form-labels">
        {value.map((label) => (
          <CardPill key={label} tone="plain">
            {label}
          </CardPill>
        ))}
      </span>
    )
  if (isPerson(value))
    return (
      <span className="form-person">
        <CardInitials name={value.person} /> {value.person}
      </span>
    )
  const option = field.options?.find((one) => one.value === pickedOption(value))
  const meaning = option?.consequence ?? option?.description
  return (
    <>
      <span className="whitespace-pre-wrap">{text}</span>
      {meaning && <span className="form-help block">{meaning}</span>}
    </>
  )
}
