import { useEffect, useId, useState } from 'react'
import { errorText, isApiStatus } from '#shared/api-error.ts'
import { isObject } from '#shared/checks.ts'
import { Button } from '#ui/base/kit/button.tsx'
import { Callout } from '#ui/base/kit/callout.tsx'
import { SettingsList } from '#ui/base/kit/settings-layout.tsx'
import { Skeleton } from '#ui/base/kit/skeleton.tsx'
import { Switch } from '#ui/base/kit/switch.tsx'
import { Text } from '#ui/base/kit/text.tsx'
import { IntegrationProviderLogo } from '#ui/conversation/integrations/provider-logo.tsx'
import type { AppConnection } from '#ui/state/api/records.ts'
import { useWorkspace } from '#ui/state/workspace-context.ts'

/** A grant names an account, and the state of it that the person agreed to. */
const accountOf = (grant: string): string => grant.split(':', 1)[0]!

const referenceOf = ({ id, reference, generation }: AppConnection): string => reference ?? `${id}:${generation ?? 0}`

function accountLabel({ provider_identity: identity }: AppConnection): string | undefined {
  if (!isObject(identity)) return undefined
  const labels = [identity.account_label, identity.workspace_label]
  return labels.find((label): label is string => typeof label === 'string' && label !== '')
}

export interface IntegrationChoiceProps {
  organizationId: string
  grants: readonly string[]
  disabled: boolean
  onChange: (grants: readonly string[]) => void
}

type Reading =
  | { readonly status: 'loading' | 'unavailable' }
  | { readonly status: 'ready'; readonly accounts: readonly AppConnection[]; readonly more: boolean }
  | { readonly status: 'error'; readonly message: string }

/** The team's accounts that a new agent may use. */
export function IntegrationChoice({ organizationId, grants, disabled, onChange }: IntegrationChoiceProps) {
  const { api } = useWorkspace()
  const [tries, setTries] = useState(0)
  const [reading, setReading] = useState<Reading>({ status: 'loading' })
  useEffect(() => {
    const end = new AbortController()
    const show = (next: Reading) => end.signal.aborted || setReading(next)
    api.store.enableable({ organizationId, signal: end.signal }).then(
      ({ connections, pagination }) =>
        show({ status: 'ready', accounts: connections, more: Boolean(pagination?.next) }),
      (error: unknown) =>
        show(
          isApiStatus(error, 404)
            ? { status: 'unavailable' }
            : { status: 'error', message: errorText(error, 'Unable to load integrations.') },
        ),
    )
    return () => end.abort()
  }, [api, organizationId, tries])

  if (reading.status === 'unavailable') return null
  return (
    <section aria-label="Integrations this Orlet can use" className="flex flex-col gap-3">
      <div>
        <Text as="h2" weight="medium">
          Integrations this Orlet can use
        </Text>
        <Text as="p" tone="muted">
          Pick accounts shared with your team. You can change these later in Integrations.
        </Text>
      </div>
      {reading.status === 'loading' && (
        <div role="status" aria-label="Loading integrations" className="flex flex-col gap-2">
          <Skeleton className="h-control-lg" />
          <Skeleton className="h-control-lg" />
        </div>
      )}
      {reading.status === 'error' && (
        <Callout
          tone="danger"
          description={reading.message}
          action={
            <Button
              variant="outline"
              size="compact"
              onClick={() => {
                setReading({ status: 'loading' })
                setTries(tries + 1)
              }}
            >
              Retry
            </Button>
          }
        />
      )}
      {reading.status === 'ready' && (
        <AccountList
          accounts={reading.accounts}
          more={reading.more}
          grants={grants}
          disabled={disabled}
          onChange={onChange}
        />
      )}
    </section>
  )
}

interface AccountListProps extends Pick<IntegrationChoiceProps, 'grants' | 'disabled' | 'onChange'> {
  accounts: readonly AppConnection[]
  more: boolean
}

function AccountList({ accounts, more, grants, disabled, onChange }: AccountListProps) {
  const references = new Set(accounts.map(referenceOf))
  const stale = grants.filter((grant) => !references.has(grant))
  const without = (accountId: string) => grants.filter((grant) => accountOf(grant) !== accountId)
  if (accounts.length === 0 && stale.length === 0) {
    return (
      <Text as="p" tone="muted">
        No integrations are available yet. You can connect them after creating the agent.
      </Text>
    )
  }
  return (
    <>
      <SettingsList as="ul" density="compact">
        {stale.map((grant) => {
          const account = accounts.find(({ id }) => id === accountOf(grant))
          return (
            <AccountSwitch
              key={grant}
              toolkit={account?.toolkit}
              name={account?.name ?? 'Disconnected app'}
              detail="Changed since you chose it. Untick to remove it."
              checked
              disabled={disabled}
              onChange={() => onChange(grants.filter((other) => other !== grant))}
            />
          )
        })}
        {accounts.map((account) => (
          <AccountSwitch
            key={account.id}
            toolkit={account.toolkit}
            name={account.name}
            detail={accountLabel(account)}
            checked={grants.includes(referenceOf(account))}
            disabled={disabled || account.can_enable === false}
            onChange={(isOn) => onChange([...without(account.id), ...(isOn ? [referenceOf(account)] : [])])}
          />
        ))}
      </SettingsList>
      {more && (
        <Text as="p" size="sm" tone="muted">
          Showing the first 100 accounts. Add others after creating the agent.
        </Text>
      )}
    </>
  )
}

interface AccountSwitchProps {
  toolkit: string | undefined
  name: string
  detail: string | undefined
  checked: boolean
  disabled: boolean
  onChange: (isOn: boolean) => void
}

function AccountSwitch({ toolkit, name, detail, checked, disabled, onChange }: AccountSwitchProps) {
  const id = useId()
  return (
    <div className="flex items-center gap-3">
      <IntegrationProviderLogo toolkit={toolkit ?? ''} size="sm" />
      <label htmlFor={id} className="min-w-0 flex-1 cursor-pointer">
        <Text as="span" truncate title={name} weight="medium" className="block">
          {name}
        </Text>
        {detail && (
          <Text as="span" size="sm" tone="muted" truncate title={detail} className="block">
            {detail}
          </Text>
        )}
      </label>
      <Switch tone="neutral" id={id} checked={checked} disabled={disabled} onCheckedChange={onChange} />
    </div>
  )
}
