import { type FormEvent, type ReactNode, useState } from 'react'
import { useAction } from '#ui/base/common/use-action.ts'
import { Button } from '#ui/base/kit/button.tsx'
import { Callout } from '#ui/base/kit/callout.tsx'
import { Collapsible } from '#ui/base/kit/collapsible.tsx'
import { Field } from '#ui/base/kit/field.tsx'
import { Input } from '#ui/base/kit/input.tsx'
import { Textarea } from '#ui/base/kit/textarea.tsx'
import type { LocalAgentWorkspaceStore } from '#ui/state/local-agents/agents-store.ts'
import { useShell } from '#ui/state/workspace-context.ts'
import { LocalAgentFields } from './agent-fields.tsx'
import { longestInstructions, longestName, useAgentDraft } from './use-agent-draft.ts'

export interface NewLocalAgentFormProps {
  /** Null until the host of these agents has started. */
  store: LocalAgentWorkspaceStore | null
  /** Stands for the fields until then. */
  status: ReactNode
  /** Shared with the form for hosted agents. */
  name: string
  onNameChange: (name: string) => void
  /** Where the agent is to live; stands below its name. */
  audience: ReactNode
  onCreated: (agentId: string) => void
}

/** Creates an agent on this computer. */
export function NewLocalAgentForm({ store, status, name, onNameChange, audience, onCreated }: NewLocalAgentFormProps) {
  // The store may come later, and would then begin anew.
  const keptBy = useShell(({ data }) => data?.queryClient)
  const draft = useAgentDraft(undefined, keptBy)
  const { pending, error, clearError, run } = useAction()
  const [fieldError, setFieldError] = useState<string | null>(null)
  const [hadInstructions] = useState(draft.instructions !== '')
  const isTooLong = name.length > longestName
  const input = isTooLong || !store ? null : draft.inputFor('new', name)
  const problem = error ?? fieldError

  async function create(event: FormEvent) {
    event.preventDefault()
    if (!input || !store) return
    setFieldError(null)
    let id: string | undefined
    const isOpen = await run(async () => {
      id = (await store.saveAgent(input)).id
      draft.forget()
    }, 'The agent could not be created.')
    if (id === undefined) return
    // The next one gets a name of its own.
    onNameChange('')
    // Whoever has left the form meanwhile stays where they are.
    if (isOpen) onCreated(id)
  }
  return (
    <form onSubmit={(event) => void create(event)} className="flex flex-col gap-6">
      <Field label="Name" error={isTooLong && `Local Orlet names can use up to ${longestName} characters.`}>
        <Input
          autoFocus
          dir="auto"
          placeholder="Research assistant"
          value={name}
          disabled={pending}
          onValueChange={onNameChange}
        />
      </Field>
      {audience}
      {store ? (
        <LocalAgentFields
          client={store.client}
          draft={draft}
          disabled={pending}
          onError={(next) => {
            clearError()
            setFieldError(next)
          }}
        />
      ) : (
        status
      )}
      <Collapsible.Root defaultOpen={hadInstructions} data-sensitive>
        <Collapsible.Trigger variant="inline" chevron>
          Instructions
        </Collapsible.Trigger>
        <Collapsible.Panel>
          <Textarea
            id="local-agent-instructions"
            aria-label="Instructions"
            dir="auto"
            maxLength={longestInstructions}
            value={draft.instructions}
            disabled={pending}
            onValueChange={(instructions) => draft.change({ instructions })}
            className="mt-2 min-h-28"
          />
        </Collapsible.Panel>
      </Collapsible.Root>
      {problem && <Callout tone="danger" description={problem} />}
      <Button type="submit" variant="primary" size="lg" block busy={pending} disabled={!input}>
        {pending ? 'Lighting…' : 'Light Orlet'}
      </Button>
    </form>
  )
}
