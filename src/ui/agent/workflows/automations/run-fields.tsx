import { fieldError, RunLimitsFields, type RunLimitsFieldsProps } from './run-limits.tsx'
import { InputsField } from './trigger-parts.tsx'

interface RunDraft {
  readonly input: string
  readonly limits: RunLimitsFieldsProps['limits']
}

export interface RunFieldsProps extends Pick<RunLimitsFieldsProps, 'errors' | 'disabled'> {
  label: string
  inputError: string | undefined
  draft: RunDraft
  onChange: (change: Partial<RunDraft>) => void
}

/** What each run of a trigger gets, and how far it may go. */
export function RunFields({ label, inputError, errors, draft, disabled, onChange }: RunFieldsProps) {
  return (
    <>
      <InputsField
        label={label}
        error={inputError ?? fieldError(errors, 'input') ?? fieldError(errors, 'args')}
        value={draft.input}
        disabled={disabled}
        onChange={(input) => onChange({ input })}
      />
      <RunLimitsFields
        limits={draft.limits}
        errors={errors}
        disabled={disabled}
        onChange={(limits) => onChange({ limits })}
      />
    </>
  )
}
