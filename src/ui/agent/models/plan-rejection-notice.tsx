import { errorText } from '#shared/api-error.ts'
import { useState } from 'react'
import { Button } from '#ui/base/kit/button.tsx'
import { Callout } from '#ui/base/kit/callout.tsx'
import { FailureText } from '#ui/base/kit/text.tsx'
import type { PlanRejection } from '#ui/state/delivery/types.ts'
import { useWorkspace } from '#ui/state/workspace-context.ts'

function explain({ code, error, can_use_platform_billing }: PlanRejection): string {
  if (code === 'subscription_disconnected') return 'Reconnect your plan, or use Quillmar billing.'
  return `${error} ${
    can_use_platform_billing
      ? 'Switch this agent to Quillmar billing to keep chatting.'
      : 'Ask an agent manager to switch it to Quillmar billing.'
  }`
}

/** A reply was refused because of the personal plan that was to pay for it. */
export function PlanRejectionNotice({ rejection }: { rejection: PlanRejection }) {
  const { workspace } = useWorkspace()
  const [running, setRunning] = useState<'reconnect' | 'platform' | null>(null)
  const [failure, setFailure] = useState<{ readonly rejection: PlanRejection; readonly message: string } | null>(null)

  async function run(action: 'reconnect' | 'platform') {
    if (running) return
    setRunning(action)
    setFailure(null)
    try {
      await (action === 'reconnect' ? workspace.reconnectPlan() : workspace.usePlatformBilling())
    } catch (error) {
      const fallback = `Could not ${action === 'reconnect' ? 'reconnect' : 'switch billing'}. Try again.`
      setFailure({ rejection, message: errorText(error, fallback) })
    }
    setRunning(null)
  }

  const isDisconnected = rejection.code === 'subscription_disconnected'
  return (
    <Callout
      tone="warning"
      role="status"
      title={isDisconnected ? 'Your plan is disconnected' : 'This agent can’t use a personal plan'}
      description={explain(rejection)}
      className="pointer-events-auto shadow-popover-faint"
    >
      {failure?.rejection === rejection && <FailureText size="md">{failure.message}</FailureText>}
      <div className="flex flex-wrap gap-2 pt-1.5 empty:hidden">
        {isDisconnected && (
          <Button
            variant="primary"
            size="compact"
            busy={running === 'reconnect'}
            disabled={running !== null}
            onClick={() => void run('reconnect')}
          >
            {running === 'reconnect' ? 'Reconnecting…' : 'Reconnect plan'}
          </Button>
        )}
        {rejection.can_use_platform_billing && (
          <Button
            variant="outline"
            size="compact"
            busy={running === 'platform'}
            disabled={running !== null}
            onClick={() => void run('platform')}
          >
            {running === 'platform' ? 'Switching…' : 'Use Quillmar billing'}
          </Button>
        )}
      </div>
    </Callout>
  )
}
