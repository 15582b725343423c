import { type FormEvent, useState } from 'react'
import { errorText, isApiStatus, isRefusal } from '#shared/api-error.ts'
import { useAction } from '#ui/base/common/use-action.ts'
import { Button } from '#ui/base/kit/button.tsx'
import { Callout } from '#ui/base/kit/callout.tsx'
import { Field } from '#ui/base/kit/field.tsx'
import { Input } from '#ui/base/kit/input.tsx'
import { Text } from '#ui/base/kit/text.tsx'
import { Textarea } from '#ui/base/kit/textarea.tsx'
import { type RelayOperations, runRelayOperation } from '../messages/run-operation.ts'
import type { RelayCommand, SentCommand } from './command.ts'
import type { RelayCommandStore } from './command-store.ts'
import { relayFormOf } from './forms.ts'

const unconfirmed = 'The result is unconfirmed. Check the result before trying again.'

export interface RelayCommandFormProps {
  store: RelayCommandStore
  operations: RelayOperations
  /** As it is saved. */
  command: RelayCommand
  onClose: () => void
  onDone: () => void
  /** The command was put aside. */
  onRetained: () => void
}

/** One command, from its fields to its confirmed result. Its host keys it by command. */
export function RelayCommandForm({
  store,
  operations,
  command: first,
  onClose,
  onDone,
  onRetained,
}: RelayCommandFormProps) {
  const [command, setCommand] = useState(first)
  const [notice, setNotice] = useState<string | null>(null)
  const { pending, run } = useAction()
  const { action, values, intent } = command
  const form = relayFormOf(action.name)!
  const isLocked = pending || intent !== null

  function edit(key: string, value: string): void {
    const next = { ...command, values: { ...values, [key]: value } }
    setCommand(next)
    setNotice(null)
    try {
      store.save(next)
    } catch {
      setNotice('Your changes could not be saved. Try again before closing this view.')
    }
  }

  async function submit(event: FormEvent): Promise<void> {
    event.preventDefault()
    setNotice(null)
    await run(async (signal) => {
      try {
        const sent = intent ? (command as SentCommand) : store.prepare(action, values, crypto.randomUUID())
        const save = (next: SentCommand) => {
          store.save(next)
          setCommand(next)
        }
        const { receipt } = await runRelayOperation(sent, operations, save, signal)
        if (receipt?.state !== 'completed') return setNotice(unconfirmed)
        store.clear()
        onDone()
      } catch (error) {
        if (signal.aborted) return
        const current = store.read()
        // An earlier try may have arrived, unless the command would be refused the same way every time.
        const isRefused = isRefusal(error) && (!intent || isApiStatus(error, 422))
        if (isRefused && current?.intent && !current.receipt) {
          const refused = { ...current, intent: null }
          store.save(refused)
          setCommand(refused)
          return setNotice(errorText(error, 'Control could not be updated.'))
        }
        setNotice(intent ? unconfirmed : errorText(error, 'Control could not be updated.'))
      }
    }, unconfirmed)
  }

  function putAside(): void {
    try {
      store.retain()
      onRetained()
    } catch {
      setNotice('The original receipt could not be saved. Keep this view open for recovery.')
    }
  }

  return (
    <form onSubmit={(event) => void submit(event)} className="flex flex-col gap-3 rounded-lg border border-line p-3">
      <div>
        <Text as="h4" weight="medium">
          {form.title}
        </Text>
        <Text as="p" size="sm" tone="muted">
          {form.description}
        </Text>
        {typeof action.arguments.channel === 'string' && <Text size="sm">#{action.arguments.channel}</Text>}
      </div>
      {form.fields.map(({ key, label, limit, isRequired, hasLines }, index) => {
        const field = {
          value: values[key] ?? '',
          maxLength: limit,
          required: isRequired ?? false,
          disabled: isLocked,
          autoFocus: index === 0,
          onValueChange: (value: string) => edit(key, value),
        }
        return (
          <Field key={key} label={label}>
            {hasLines ? <Textarea {...field} /> : <Input {...field} />}
          </Field>
        )
      })}
      <Text as="p" size="sm" tone="muted">
        Uses your current Control access.
      </Text>
      {notice !== null && <Callout tone="danger" description={notice} />}
      {intent && (
        <Text as="p" size="sm" tone="muted">
          The original command may still complete. A separate command can make another change.
        </Text>
      )}
      <div className="flex flex-wrap justify-end gap-2">
        {intent && (
          <Button variant="ghost" size="compact" disabled={pending} onClick={putAside}>
            Keep receipt and start another command
          </Button>
        )}
        <Button variant="ghost" size="compact" onClick={onClose}>
          Close
        </Button>
        <Button type="submit" variant="primary" size="compact" busy={pending}>
          {pending ? 'Working…' : intent ? 'Check result' : form.submit}
        </Button>
      </div>
    </form>
  )
}
