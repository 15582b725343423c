import { type FormEvent, useId, useState } from 'react'
import { isBlank } from '#shared/checks.ts'
import { useAction } from '#ui/base/common/use-action.ts'
import { Button } from '#ui/base/kit/button.tsx'
import { Collapsible } from '#ui/base/kit/collapsible.tsx'
import { Input } from '#ui/base/kit/input.tsx'
import { Text } from '#ui/base/kit/text.tsx'
import { usePanelHost } from '../../panel/panel-host.ts'
import { usePanelAgent } from '../../panel/use-panel-agent.ts'

/** Lets the agent try out in a thread whether its computer can build a branch. */
export function BranchCheck({ repositoryId }: { repositoryId: string }) {
  const { openConversation } = usePanelHost()
  const { api, call } = usePanelAgent()
  const { pending, error, run } = useAction()
  const [branch, setBranch] = useState('')
  const [outcome, setOutcome] = useState<string | null>(null)
  const fieldId = useId()

  async function check(event: FormEvent) {
    event.preventDefault()
    if (isBlank(branch)) return
    setOutcome(null)
    await run(async (signal) => {
      const answer = await api.repositories.checkBranch({
        ...call,
        repository: repositoryId,
        branch: branch.trim(),
        signal,
      })
      signal.throwIfAborted()
      const { setup } = answer.environment
      setOutcome(
        setup.branch ? `Checking ${setup.branch}.` : 'That is the default branch, so Prepare ran on it instead.',
      )
      if (setup.conversation_id) openConversation(setup.conversation_id)
    }, 'Could not start the check. Try again.')
  }

  return (
    <Collapsible.Root>
      <Collapsible.Trigger chevron variant="inline">
        Check setup on a branch
      </Collapsible.Trigger>
      <Collapsible.Panel>
        <form onSubmit={(event) => void check(event)} className="flex flex-col gap-2 pt-2">
          <div className="flex gap-2">
            <Input
              id={fieldId}
              aria-label="Check setup on a branch"
              placeholder="Branch name"
              maxLength={255}
              value={branch}
              readOnly={pending}
              onValueChange={setBranch}
              className="min-w-0 flex-1"
            />
            <Button type="submit" busy={pending} disabled={isBlank(branch)}>
              {pending ? 'Starting…' : 'Check branch'}
            </Button>
          </div>
          <Text as="p" size="sm" tone="muted">
            The agent builds the branch’s setup and tests it on a fresh machine in a new thread. Existing threads don’t
            change.
          </Text>
          {(error ?? outcome) && (
            <Text as="p" role={error ? 'alert' : 'status'} size="sm" tone={error ? 'danger' : 'muted'} breakWords>
              {error ?? outcome}
            </Text>
          )}
        </form>
      </Collapsible.Panel>
    </Collapsible.Root>
  )
}
