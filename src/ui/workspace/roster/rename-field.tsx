import { type FormEvent, useId, useRef, useState } from 'react'
import { errorText } from '#shared/api-error.ts'
import { type AvatarAgent, AgentAvatar } from '#ui/base/avatars/agent-avatar.tsx'
import { Input } from '#ui/base/kit/input.tsx'
import { rosterRowClasses } from './roster-row.tsx'

export interface RosterRenameFieldProps {
  agent: AvatarAgent & { readonly name: string }
  /** Saves the text, unless nothing is to be changed. */
  onRename: (text: string) => Promise<void>
  /** `returnFocus`: the person is done here, and has not gone elsewhere. */
  onDone: (returnFocus: boolean) => void
}

export function RosterRenameField({ agent, onRename, onDone }: RosterRenameFieldProps) {
  const [isSaving, setIsSaving] = useState(false)
  const [error, setError] = useState<string | null>(null)
  const isBusy = useRef(false)
  const field = useRef<HTMLInputElement>(null)
  const errorId = useId()

  async function submit() {
    const input = field.current
    if (!input || isBusy.current) return
    isBusy.current = true
    setIsSaving(true)
    setError(null)
    try {
      await onRename(input.value)
      onDone(document.activeElement === input)
    } catch (failure) {
      setError(errorText(failure, 'The name could not be saved. Try again.'))
    }
    isBusy.current = false
    setIsSaving(false)
  }

  return (
    <form
      onSubmit={(event: FormEvent) => {
        event.preventDefault()
        void submit()
      }}
    >
      <span className={rosterRowClasses}>
        <AgentAvatar agent={agent} className="group-data-collapsed/navigation:hidden" />
        <Input
          ref={field}
          size="sm"
          variant="soft"
          aria-label={`Rename ${agent.name}`}
          aria-describedby={error ? errorId : undefined}
          invalid={error !== null}
          defaultValue={agent.name}
          maxLength={255}
          readOnly={isSaving}
          autoFocus
          onFocus={(event) => event.currentTarget.select()}
          onBlur={() => void submit()}
          onKeyDown={(event) => {
            if (event.key === 'Escape' && !event.nativeEvent.isComposing && !isBusy.current) onDone(true)
          }}
          className="-ms-1.5 flex-1 text-ui-md font-medium"
        />
      </span>
      {error && (
        <p id={errorId} role="alert" className="px-2.5 pb-2 text-ui-sm text-pretty wrap-anywhere text-tone-danger">
          {error}
        </p>
      )}
    </form>
  )
}
