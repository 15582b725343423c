import { type FormEvent, type ReactNode, useState } from 'react'
import { isObject, type JsonObject } from '#shared/checks.ts'
import { onFirstClick } from '#ui/base/common/first-click.ts'
import { useKeptDraft } from '#ui/base/common/kept-state.ts'
import { Button } from '#ui/base/kit/button.tsx'
import { Text } from '#ui/base/kit/text.tsx'
import type { Automation } from '#ui/state/api/workflow-records.ts'
import { formatJson, parseJsonObject } from './change-bodies.ts'
import { InputsField } from './trigger-parts.tsx'

export interface AutomationRunFormProps {
  automation: Automation
  /** Lives as long as the person is signed in, and with it what they have begun to write. */
  keptBy: object | undefined
  starting: boolean
  /** Something else is under way. */
  busy: boolean
  onRun: (input: JsonObject) => Promise<boolean>
  /** Stands beside the button. */
  children?: ReactNode
}

type Arguments = readonly (readonly [name: string, argument: JsonObject])[]

const argumentsOf = ({ version }: Automation): Arguments =>
  isObject(version.definition.arguments)
    ? Object.entries(version.definition.arguments).map(([name, argument]) => [name, isObject(argument) ? argument : {}])
    : []

const describe = (parameters: Arguments): string =>
  parameters
    .map(([name, { description }]) =>
      typeof description === 'string' && description ? `${name} — ${description}` : name,
    )
    .join(' · ')

const defaultsOf = (parameters: Arguments): JsonObject =>
  Object.fromEntries(
    parameters
      .filter(([, argument]) => Object.hasOwn(argument, 'default'))
      .map(([name, argument]) => [name, argument.default]),
  )

/** Starts a run by hand. Whoever shows it keys it by the version. */
export function AutomationRunForm(props: AutomationRunFormProps) {
  const { automation, keptBy, starting, busy, onRun, children } = props
  const parameters = argumentsOf(automation)
  const [isOpen, setIsOpen] = useState(false)
  const { draft, change, forget } = useKeptDraft(keptBy, `run:${automation.version.id}`, () => ({
    input: formatJson(defaultsOf(parameters)),
  }))
  const [error, setError] = useState<string>()
  const { can_run: canRun } = automation
  const close = () => {
    forget()
    setIsOpen(false)
  }
  const disabled = !canRun || busy || starting

  async function submit(event: FormEvent) {
    event.preventDefault()
    if (disabled) return
    const parsed = parseJsonObject(draft.input, 'Enter valid JSON.')
    setError('error' in parsed ? parsed.error : undefined)
    if ('value' in parsed && (await onRun(parsed.value))) close()
  }

  if (isOpen && canRun) {
    return (
      <form aria-label="Run automation" className="flex flex-col gap-3" onSubmit={(event) => void submit(event)}>
        <InputsField
          label="Inputs (JSON)"
          description={describe(parameters)}
          value={draft.input}
          error={error}
          disabled={disabled}
          autoFocus
          onChange={(input) => change({ input })}
        />
        <div className="flex gap-2">
          <Button type="submit" variant="primary" size="compact-md" disabled={disabled} busy={starting}>
            {starting ? 'Starting…' : 'Start run'}
          </Button>
          <Button variant="ghost" size="compact-md" disabled={starting} onClick={close}>
            Cancel
          </Button>
        </div>
      </form>
    )
  }
  return (
    <div className="flex flex-col gap-2">
      <div className="flex flex-wrap gap-2">
        <Button
          variant="primary"
          size="compact-md"
          disabled={disabled}
          busy={starting}
          onClick={onFirstClick(() => (parameters.length === 0 ? onRun({}) : setIsOpen(true)))}
        >
          {starting ? 'Starting…' : 'Run now'}
        </Button>
        {children}
      </div>
      {!canRun && (
        <Text as="p" size="sm" tone="muted">
          This agent needs a Temporal connection to run saved automations.
        </Text>
      )}
    </div>
  )
}
