import type { ReactNode } from 'react'
import { CardChoiceGroup, CardChoiceMark } from '../kit/choices.tsx'

/** Lets the person tick records. What it is for belongs to the host. */
export interface RecordsSelection {
  multiple: boolean
  /** The ids of the ticked records. */
  value: readonly string[]
  onValueChange?: ((value: string[]) => void) | undefined
  disabled?: boolean | undefined
  label: string
}

export function SelectionGroup({
  selection,
  children,
}: {
  selection: RecordsSelection | undefined
  children: ReactNode
}) {
  if (!selection) return children
  const { multiple, value, onValueChange, disabled, label } = selection
  return (
    <CardChoiceGroup
      multiple={multiple}
      value={value}
      onValueChange={onValueChange}
      disabled={disabled}
      aria-label={label}
      className="block"
    >
      {children}
    </CardChoiceGroup>
  )
}

export function SelectionMark({
  selection: { multiple, disabled },
  id,
  label,
}: {
  selection: RecordsSelection
  id: string
  label: string
}) {
  return <CardChoiceMark multiple={multiple} value={id} label={label} disabled={disabled} />
}
