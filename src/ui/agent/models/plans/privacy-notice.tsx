import { useEffect, useRef, useState } from 'react'
import { Button } from '#ui/base/kit/button.tsx'
import { Callout } from '#ui/base/kit/callout.tsx'
import { FailureText, Text } from '#ui/base/kit/text.tsx'
import type { SubscriptionState } from '#ui/state/api/records.ts'
import { ModelMakerLogo } from '../maker-logo.tsx'
import { planNames, type PlanProvider } from '../providers.ts'
import type { PlanControl } from './use-plan-control.ts'

function wayOut({ reason }: SubscriptionState): string {
  switch (reason) {
    case 'project':
      return 'This agent shares Project access. Create a separate private agent to use your subscription.'
    case 'not_owner':
      return 'Only this agent’s owner can make it private and connect their plan.'
    case 'shared':
      return 'To use your subscription, make this agent private.'
    default:
      return 'Personal plans are unavailable for this agent. Refresh to check again.'
  }
}

/** Why a plan cannot be used by an agent that others use too, and what can be done about it. */
export function PersonalPlanPrivacyNotice({ provider, plans }: { provider: PlanProvider; plans: PlanControl }) {
  const [isAsked, setIsAsked] = useState(false)
  const button = useRef<HTMLButtonElement>(null)
  const { data, pending, error } = plans
  if (!data) return null
  const isShared = ['project', 'not_owner', 'shared'].includes(data.reason ?? '')
  const cancel = () => {
    setIsAsked(false)
    requestAnimationFrame(() => button.current?.focus())
  }
  return (
    <div className="m-auto flex max-w-80 flex-col items-center gap-3 p-4 text-center">
      <ModelMakerLogo maker={provider} size={28} />
      <Text as="h3" size="lg" weight="medium">
        Use your {planNames[provider]} plan
      </Text>
      {isAsked ? (
        <MakePrivateConfirm plans={plans} onCancel={cancel} onDone={() => setIsAsked(false)} />
      ) : (
        <>
          {isShared && (
            <Text as="p" tone="muted" className="text-pretty">
              Using your {planNames[provider]} plan is only supported in private agents. It’s against the provider’s
              terms for us to let you share your subscription with others.
            </Text>
          )}
          <Text as="p" tone="muted" className="text-pretty">
            {wayOut(data)}
          </Text>
          {error && <Callout tone="danger" description={error} />}
          {data.can_make_private && (
            <Button ref={button} variant="primary" size="compact" disabled={pending} onClick={() => setIsAsked(true)}>
              Make private
            </Button>
          )}
        </>
      )}
    </div>
  )
}

interface MakePrivateConfirmProps {
  plans: PlanControl
  onCancel: () => void
  onDone: () => void
}

function MakePrivateConfirm({ plans: { pending, error, makePrivate }, onCancel, onDone }: MakePrivateConfirmProps) {
  const cancelButton = useRef<HTMLButtonElement>(null)
  useEffect(() => cancelButton.current?.focus(), [])
  return (
    <div role="group" aria-label="Confirm private agent" className="flex flex-col gap-3">
      <Text as="p" weight="medium">
        Stop sharing this agent?
      </Text>
      <Text as="p" tone="muted" className="text-pretty">
        Teammates and people with individual access will lose access. You keep the agent, its history and settings.
      </Text>
      <FailureText size="md">{error}</FailureText>
      <div className="flex flex-wrap justify-center gap-2">
        <Button ref={cancelButton} variant="outline" size="compact" disabled={pending} onClick={onCancel}>
          Cancel
        </Button>
        <Button
          variant="danger"
          size="compact"
          busy={pending}
          onClick={() => void makePrivate().then((isDone) => isDone && onDone())}
        >
          {pending ? 'Making private…' : 'Stop sharing and make private'}
        </Button>
      </div>
    </div>
  )
}
