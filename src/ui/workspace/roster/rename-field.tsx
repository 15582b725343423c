import { type FormEvent, useId, useRef } from 'react'
import { type AvatarAgent, AgentAvatar } from '#ui/base/avatars/agent-avatar.tsx'
import { useAction } from '#ui/base/common/use-action.ts'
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
  const { pending, error, run } = useAction()
  const field = useRef<HTMLInputElement>(null)
  const errorId = useId()

  async function submit() {
    const input = field.current
    if (!input) return
    await run(async () => {
      await onRename(input.value)
      onDone(document.activeElement === input)
    }, 'The name could not be saved. Try again.')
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
          readOnly={pending}
          autoFocus
          onFocus={(event) => event.currentTarget.select()}
          onBlur={() => void submit()}
          onKeyDown={(event) => {
            if (event.key === 'Escape' && !pending) onDone(true)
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
