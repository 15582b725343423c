import { type ReactNode, useId } from 'react'
import { ConfirmDialog } from '#ui/base/common/confirm-dialog.tsx'
import { Button } from '#ui/base/kit/button.tsx'
import { Field } from '#ui/base/kit/field.tsx'
import { Text } from '#ui/base/kit/text.tsx'
import { Textarea } from '#ui/base/kit/textarea.tsx'
import type { ChangeResult } from './control.ts'

/** A part of an automation's page. */
export function AutomationSection({ title, children }: { title: string; children: ReactNode }) {
  const headingId = useId()
  return (
    <section aria-labelledby={headingId} tabIndex={-1} className="flex flex-col gap-2 outline-none">
      <Text as="h3" id={headingId} size="sm" tone="subtle">
        {title}
      </Text>
      {children}
    </section>
  )
}

export interface TriggerBoxProps {
  label: string
  title: string
  lines: readonly string[]
  actions: ReactNode
}

/** One schedule or event of an automation with what can be done to it. */
export const TriggerBox = ({ label, title, lines, actions }: TriggerBoxProps) => (
  <section aria-label={label} className="rounded-popup border border-line-soft px-3 py-2">
    <Text as="h4" weight="medium" breakWords className="text-ui-compact">
      {title}
    </Text>
    {lines.map((line) => (
      <Text key={line} as="p" size="sm" tone="muted" breakWords>
        {line}
      </Text>
    ))}
    <div className="-mx-1.5 mt-1 flex flex-wrap gap-x-1 empty:hidden">{actions}</div>
  </section>
)

const TriggerButton = ({
  disabled,
  onClick,
  children,
}: {
  disabled: boolean
  onClick?: () => void
  children: string
}) => (
  <Button variant="ghost" size="compact-xs" disabled={disabled} focusableWhenDisabled onClick={onClick}>
    {children}
  </Button>
)

export type TriggerAction = 'pause' | 'resume' | 'remove'

export interface TriggerActionsProps {
  noun: string
  /** Where the noun alone would say too little. */
  fullNoun?: string
  /** What it means that there is none any more. */
  loss: string
  trigger: { readonly can_pause: boolean; readonly can_resume: boolean; readonly can_remove: boolean }
  canEdit: boolean
  disabled: boolean
  onEdit: () => void
  onAct: (action: TriggerAction) => Promise<ChangeResult>
}

export const TriggerActions = ({
  noun,
  fullNoun = noun,
  loss,
  trigger: { can_pause, can_resume, can_remove },
  canEdit,
  disabled,
  onEdit,
  onAct,
}: TriggerActionsProps) => (
  <>
    {canEdit && (
      <TriggerButton disabled={disabled} onClick={onEdit}>
        {`Edit ${noun}`}
      </TriggerButton>
    )}
    {can_pause && (
      <TriggerButton disabled={disabled} onClick={() => void onAct('pause')}>
        {`Pause ${noun}`}
      </TriggerButton>
    )}
    {can_resume && (
      <TriggerButton disabled={disabled} onClick={() => void onAct('resume')}>
        {`Resume ${noun}`}
      </TriggerButton>
    )}
    {can_remove && (
      <ConfirmDialog
        title={`Remove ${fullNoun}?`}
        description={`${loss} The automation and its run history are kept.`}
        confirmLabel={`Remove ${fullNoun}`}
        cancelLabel={`Keep ${fullNoun}`}
        tone="danger"
        pendingLabel="Removing…"
        trigger={<TriggerButton disabled={disabled}>{`Remove ${noun}`}</TriggerButton>}
        onConfirm={async () => {
          const result = await onAct('remove')
          // A refused change keeps the question open, with the reason.
          if (!result.ok) throw new Error(result.error)
        }}
      />
    )}
  </>
)

export interface InputsFieldProps {
  label: string
  value: string
  error: string | undefined
  description?: string | undefined
  disabled: boolean
  autoFocus?: boolean
  onChange: (value: string) => void
}

export const InputsField = ({ label, value, error, description, disabled, autoFocus, onChange }: InputsFieldProps) => (
  <Field label={label} error={error} description={description}>
    <Textarea
      minRows={3}
      maxRows={8}
      spellCheck={false}
      autoFocus={autoFocus}
      value={value}
      disabled={disabled}
      className="font-mono text-ui-sm"
      onValueChange={onChange}
    />
  </Field>
)
