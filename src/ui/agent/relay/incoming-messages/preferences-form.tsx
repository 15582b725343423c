import { Button } from '#ui/base/kit/button.tsx'
import { Checkbox } from '#ui/base/kit/checkbox.tsx'
import { Field } from '#ui/base/kit/field.tsx'
import { SegmentedControl } from '#ui/base/kit/segmented-control.tsx'
import { Text } from '#ui/base/kit/text.tsx'
import { Textarea } from '#ui/base/kit/textarea.tsx'
import type { ThreadDeliveryPolicy } from '#ui/state/api/device-records.ts'
import type { DeliveryPreferences } from './preferences.ts'

export interface PreferencesFormProps {
  policy: ThreadDeliveryPolicy
  preferences: DeliveryPreferences
  disabled: boolean
  onChange: (preferences: DeliveryPreferences) => void
  onSave: () => void
}

const repliesDescription =
  "Auto follows this thread's reply defaults. Always sends its final answer back to the original conversation; a native reply prevents an extra answer. Off drops waiting replies; a send already claimed may finish."

const replyChoices = { auto: null, always: true, off: false } as const
type ReplyChoice = keyof typeof replyChoices

const choiceOf = (value: boolean | null): ReplyChoice => (value === null ? 'auto' : value ? 'always' : 'off')

const Fine = ({ children }: { children: React.ReactNode }) => (
  <Text as="p" size="sm" tone="muted">
    {children}
  </Text>
)

export function PreferencesForm({ policy, preferences, disabled, onChange, onSave }: PreferencesFormProps) {
  const change = (next: Partial<DeliveryPreferences>) => onChange({ ...preferences, ...next })
  const canAlways = policy.final_answers_available
  return (
    <form
      aria-label="Delivery preferences"
      className="flex flex-col gap-3"
      onSubmit={(event) => {
        event.preventDefault()
        if (!disabled) onSave()
      }}
    >
      {policy.computer_restricted && (
        <Fine>
          This computer requires an allowed sender or approval for incoming Control messages. Manage the computer-wide
          restriction in Devices settings.
        </Fine>
      )}
      <div className="flex flex-col gap-2">
        <Field orientation="horizontal" controlPosition="start" label="Only deliver from allowed senders">
          <Checkbox
            checked={preferences.restricted}
            disabled={disabled}
            onCheckedChange={(restricted) => change({ restricted })}
          />
        </Field>
        <Field orientation="horizontal" controlPosition="start" label="Ask first for this thread">
          <Checkbox
            checked={preferences.askFirst}
            disabled={disabled}
            onCheckedChange={(askFirst) => change({ askFirst })}
          />
        </Field>
      </div>
      {policy.reply_with_final_answer !== undefined && (
        <Field label="Final-answer replies">
          <SegmentedControl<ReplyChoice>
            block
            aria-label="Final-answer replies"
            disabled={disabled}
            value={choiceOf(preferences.repliesWithFinalAnswer)}
            options={[
              { value: 'auto', label: 'Auto' },
              { value: 'always', label: 'Always', disabled: !canAlways },
              { value: 'off', label: 'Off' },
            ]}
            onValueChange={(choice) => change({ repliesWithFinalAnswer: replyChoices[choice] })}
          />
          <Fine>
            {repliesDescription}
            {!canAlways && ' Always requires an updated Desktop connection.'}
          </Fine>
        </Field>
      )}
      <Fine>
        Ask first holds every incoming message, including allowed senders. Approval keeps native permissions unchanged.
      </Fine>
      <Field label="Allowed senders">
        <Textarea
          minRows={2}
          maxRows={8}
          spellCheck={false}
          className="font-mono text-ui-sm"
          readOnly={disabled}
          value={preferences.senders}
          onValueChange={(senders) => change({ senders })}
        />
        <Fine>One exact Relay address per line. Copy addresses from Relay participants or the messages below.</Fine>
      </Field>
      <Button
        type="submit"
        variant="outline"
        size="compact"
        className="self-start"
        disabled={disabled}
        focusableWhenDisabled
      >
        Save preferences
      </Button>
    </form>
  )
}
