import { useEffect } from 'react'
import { isAccessLost } from '#shared/api-error.ts'
import { pause } from '#shared/clock.ts'
import { useRecordControl } from '#ui/base/common/record-control.ts'
import { Button } from '#ui/base/kit/button.tsx'
import { Callout } from '#ui/base/kit/callout.tsx'
import { Text } from '#ui/base/kit/text.tsx'
import type { ApiClient } from '#ui/state/api/api-client.ts'
import type { SubscriptionAction } from '#ui/state/api/records.ts'
import { isSigningIn, type PlanProvider } from '../providers.ts'
import { accountName } from './account-row.tsx'
import { SubscriptionConnectForm } from './connect-form.tsx'
import { SubscriptionSignInSteps } from './sign-in-steps.tsx'

const readBackMs = 2000

export interface AccountSignInProps {
  api: ApiClient['subscriptionAccounts']
  provider: PlanProvider
  /** A private agent of the person, whose computer does the sign-in. */
  agentId: string
  savedIds: readonly string[]
  disabled: boolean
  onSave: (profileId: string) => Promise<void>
}

/** Signs in to a provider, and keeps the new account for all agents. */
export function AccountSignIn({ api, provider, agentId, savedIds, disabled, onSave }: AccountSignInProps) {
  const { data, loading, pending, error, control } = useRecordControl(async (signal) => {
    try {
      return await api.connection({ agentId, signal })
    } catch (thrown) {
      if (!isAccessLost(thrown)) throw thrown
      const gone = 'A private agent is no longer available for sign-in. Return to your accounts and refresh.'
      throw new Error(gone, { cause: thrown })
    }
  }, 'Could not load subscriptions.')

  const isWaiting = data?.login?.pending === true && !data.login.done
  useEffect(() => {
    if (!isWaiting) return
    const end = new AbortController()
    void (async () => {
      while (!end.signal.aborted) {
        await pause(readBackMs, end.signal).catch(() => undefined)
        if (!end.signal.aborted) await control.load(undefined, { quiet: true })
      }
    })()
    return () => end.abort()
  }, [isWaiting, control])

  const update = (action: SubscriptionAction) =>
    void control.save(
      () => api.updateConnection({ agentId, action }),
      'Could not update subscriptions. Refresh and try again.',
    )
  const isRunning = data !== null && isSigningIn(data)
  const added = (data?.profiles ?? []).filter(
    (profile) =>
      profile.provider === provider && !profile.saved && profile.usable !== false && !savedIds.includes(profile.id),
  )

  return (
    <div className="flex flex-col gap-3">
      {error && <Callout tone="danger" description={error} />}
      {!data && loading && (
        <Text as="p" role="status" tone="muted">
          Connecting…
        </Text>
      )}
      {data?.login && (isRunning || data.login.error) && (
        <SubscriptionSignInSteps login={data.login} disabled={disabled || pending} onAction={update} />
      )}
      {!isRunning && added.length > 0 && (
        <>
          <div>
            <Text as="p" weight="medium">
              Account connected
            </Text>
            <Text as="p" tone="muted">
              Save it to make it available across your private agents.
            </Text>
          </div>
          {added.map((profile) => (
            <Button
              key={profile.id}
              variant="primary"
              size="compact"
              disabled={disabled}
              onClick={() => void onSave(profile.id)}
              className="self-start"
            >
              Save {profile.email ?? accountName(profile)}
            </Button>
          ))}
        </>
      )}
      {data && !isRunning && added.length === 0 && (
        <SubscriptionConnectForm
          provider={provider}
          methods={data.methods ?? []}
          disabled={disabled || pending}
          onStart={(method) => update({ action_name: 'start', method })}
          onSaveClaude={() => Promise.resolve(false)}
        />
      )}
      {!isRunning && (
        <Button
          variant="ghost"
          size="compact"
          disabled={disabled || loading || pending}
          onClick={() => void control.load()}
          className="self-start"
        >
          Refresh connection
        </Button>
      )}
    </div>
  )
}
