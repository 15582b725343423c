import type { FormField } from '#shared/records/form-field.ts'
import type { FieldState } from './form-model.ts'

export interface EditorProps {
  field: FormField
  state: FieldState
  change(members: Partial<FieldState>): void
  isEnabled: boolean
  isInvalid: boolean
  /** Of the control that the label belongs to. */
  id: string
  labelId: string
  describedBy: string | undefined
}
