import { useState } from 'react'
import { useAction } from '#ui/base/common/use-action.ts'
import { Button, IconButton } from '#ui/base/kit/button.tsx'
import { Callout } from '#ui/base/kit/callout.tsx'
import { ArrowLeft, RefreshCw } from '#ui/base/kit/icons/registry.ts'
import { Text } from '#ui/base/kit/text.tsx'
import type { SubscriptionProfile } from '#ui/state/api/records.ts'
import { useWorkspace } from '#ui/state/workspace-context.ts'
import { isSigningIn, planNames, type PlanProvider } from '../providers.ts'
import { SubscriptionAccountRow } from './account-row.tsx'
import { SubscriptionConnectForm } from './connect-form.tsx'
import { SubscriptionSignInSteps } from './sign-in-steps.tsx'
import type { PlanControl } from './use-plan-control.ts'

export interface PlanSetupProps {
  provider: PlanProvider
  plans: PlanControl
  /** Back to the models of the plan. */
  onDone: (() => void) | undefined
}

/** Which account of a provider an agent answers on, and how to connect one. */
export function PlanSetup({ provider, plans: { controller, ...plans }, onDone }: PlanSetupProps) {
  const { api } = useWorkspace()
  const { pending, error, run } = useAction()
  const [isAdding, setIsAdding] = useState(false)
  const { data } = plans
  const isRunning = data !== null && isSigningIn(data)
  const [wasRunning, setWasRunning] = useState(isRunning)
  if (isRunning && !wasRunning) setWasRunning(true)
  // Afterwards the person chooses among the accounts.
  if (isRunning && isAdding) setIsAdding(false)
  if (!data) return null
  const accounts = (data.profiles ?? []).filter((profile) => profile.provider === provider)
  const isBusy = pending || plans.pending
  const isConnecting = isAdding || accounts.length === 0

  /** For what another list keeps than the agent's settings. */
  const change = (action: () => Promise<unknown>) => async () => {
    await action()
    await controller.load()
  }
  const disconnect = async ({ id }: SubscriptionProfile) => {
    const isDone = await controller.update({ action_name: 'disconnect', provider, profile_id: id })
    if (!isDone) throw new Error(controller.getSnapshot().error ?? 'The account could not be disconnected.')
  }
  const use = ({ id, usable }: SubscriptionProfile) => {
    // Only a new sign-in makes it work again.
    if (usable === false) return setIsAdding(true)
    const models = (data.models ?? []).filter((model) => model.provider === provider)
    const model = models.find((one) => one.id === data.selection?.model) ?? models[0]
    // There the models can be asked for anew.
    if (!model) return onDone?.()
    void controller
      .update({ action_name: 'select', provider, model: model.id, profile_id: id, version: data.version })
      .then((isDone) => isDone && onDone?.())
  }

  return (
    <div className="flex min-h-0 flex-1 flex-col gap-3 overflow-y-auto p-3">
      <div className="flex min-h-control-sm items-center gap-2">
        {onDone && <IconButton icon={ArrowLeft} size="compact" label="Back to models" onClick={onDone} />}
        <Text as="h3" weight="medium" className="flex-1">
          {planNames[provider]} accounts
        </Text>
        <IconButton
          icon={RefreshCw}
          size="compact"
          label="Refresh"
          disabled={isBusy}
          focusableWhenDisabled
          onClick={() => void run(() => controller.load(), 'Could not load subscriptions.')}
        />
        {accounts.length > 0 && !isRunning && (
          <Button variant="ghost" size="compact" onClick={() => setIsAdding(!isAdding)}>
            {isAdding ? 'Accounts' : 'Add account'}
          </Button>
        )}
      </div>
      {(error ?? plans.error) && <Callout tone="danger" description={error ?? plans.error} />}
      {data.login && (isRunning || data.login.error || (wasRunning && !isConnecting)) && (
        <SubscriptionSignInSteps
          login={data.login}
          disabled={isBusy}
          onAction={(action) => void controller.update(action)}
        />
      )}
      {!isRunning && !isConnecting && (
        <div role="radiogroup" aria-label="Subscription account" className="flex flex-col gap-0.5">
          {accounts.map((account) => (
            <SubscriptionAccountRow
              key={account.id}
              account={account}
              isSelected={account.id === data.selection?.profile_id}
              isInUse={account.id === data.selection?.profile_id}
              disabled={isBusy}
              onSelect={() => use(account)}
              actions={{
                ...(account.saved && {
                  rename: (label: string) =>
                    change(() => api.subscriptionAccounts.rename({ accountId: account.id, label }))(),
                  remove: change(() => api.subscriptionAccounts.remove({ accountId: account.id })),
                }),
                ...(account.can_disconnect && { disconnect: () => disconnect(account) }),
              }}
            />
          ))}
        </div>
      )}
      {!isRunning && isConnecting && (
        <SubscriptionConnectForm
          provider={provider}
          methods={data.methods ?? []}
          disabled={isBusy}
          onStart={(method) => void controller.update({ action_name: 'start', method })}
          onSaveClaude={async (token, label) => {
            const isSaved = await run(async (signal) => {
              await api.subscriptionAccounts.saveClaude({ token, ...(label && { label }) })
              if (!signal.aborted) await controller.load()
            }, 'Could not update subscriptions. Refresh and try again.')
            if (isSaved) setIsAdding(false)
            return isSaved
          }}
        />
      )}
    </div>
  )
}
