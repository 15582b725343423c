import type { FieldErrors } from '#shared/api-error.ts'
import { Field } from '#ui/base/kit/field.tsx'
import { Input, type InputProps } from '#ui/base/kit/input.tsx'
import { Select } from '#ui/base/kit/select.tsx'
import { Text } from '#ui/base/kit/text.tsx'
import type { RunLimitsDraft } from './change-bodies.ts'

/** What the service says about a field. */
export const fieldError = (errors: FieldErrors | null, name: string): string | undefined =>
  errors && Object.hasOwn(errors, name) ? errors[name]?.join('; ') : undefined

export interface TextFieldProps extends Omit<InputProps, 'onChange' | 'value'> {
  label: string
  description?: string
  error?: string | undefined
  value: string
  onChange: (value: string) => void
}

export const TextField = ({ label, description, error, onChange, ...input }: TextFieldProps) => (
  <Field label={label} description={description} error={error}>
    <Input {...input} onValueChange={onChange} />
  </Field>
)

const periods = [
  { value: '', label: 'No period limit' },
  { value: 'day', label: 'Day' },
  { value: 'week', label: 'Week' },
  { value: 'month', label: 'Month' },
]

export interface RunLimitsFieldsProps {
  limits: RunLimitsDraft
  onChange: (limits: RunLimitsDraft) => void
  errors: FieldErrors | null
  disabled: boolean
}

export function RunLimitsFields({ limits, onChange, errors, disabled }: RunLimitsFieldsProps) {
  const numberField = (name: keyof RunLimitsDraft, label: string, step: 'any' | 1) => (
    <TextField
      type="number"
      min={0}
      step={step}
      label={label}
      value={limits[name]}
      disabled={disabled}
      error={fieldError(errors, name)}
      onChange={(value) => onChange({ ...limits, [name]: value })}
    />
  )
  return (
    <fieldset className="m-0 flex min-w-0 flex-col gap-3 border-0 p-0">
      <legend className="p-0 text-ui-md font-medium">Run limits</legend>
      <Text as="p" size="sm" tone="muted">
        Leave a limit blank to use the default.
      </Text>
      {numberField('run_budget_usd', 'Cost per run ($)', 'any')}
      {numberField('run_budget_seconds', 'Time per run (seconds)', 1)}
      {numberField('budget_usd', 'Total cost limit ($)', 'any')}
      <Field label="Budget period" error={fieldError(errors, 'budget_period')}>
        <Select
          block
          options={periods}
          value={limits.budget_period}
          disabled={disabled}
          onValueChange={(budget_period) => onChange({ ...limits, budget_period })}
        />
      </Field>
    </fieldset>
  )
}
