import { useState } from 'react'
import type { DesktopBridge } from '#bridge/operations.ts'
import { keepFocusInside } from '#ui/base/common/keep-focus.ts'
import { pageBridge } from '#ui/base/common/page-bridge.ts'
import { useRecordControl } from '#ui/base/common/record-control.ts'
import type { SettingsWorkspace } from '#ui/base/shell/settings-dialogs.ts'
import { Button, IconButton } from '#ui/base/kit/button.tsx'
import { Callout } from '#ui/base/kit/callout.tsx'
import { mergeClassNames } from '#ui/base/kit/core/merge-class-names.ts'
import { focusOutline } from '#ui/base/kit/core/states.ts'
import {
  Dialog,
  DialogBody,
  DialogContent,
  DialogDescription,
  DialogHeader,
  DialogTitle,
} from '#ui/base/kit/dialog.tsx'
import { EmptyState } from '#ui/base/kit/empty-state.tsx'
import { ArrowLeft, RefreshCw } from '#ui/base/kit/icons/registry.ts'
import { Text } from '#ui/base/kit/text.tsx'
import { type ApiClient, createApiClient } from '#ui/state/api/api-client.ts'
import type { SubscriptionAccount } from '#ui/state/api/records.ts'
import { ModelMakerLogo } from '../maker-logo.tsx'
import { planNames, type PlanProvider, planProviders } from '../providers.ts'
import { SubscriptionAccountRow } from './account-row.tsx'
import { AccountSignIn } from './account-sign-in.tsx'
import { SubscriptionConnectForm } from './connect-form.tsx'

const saveFailure = 'Could not update subscriptions. Refresh and try again.'

/** The person's own plans, for all private agents. */
export function SubscriptionsDialog({ data, onClose }: { data: SettingsWorkspace; onClose: () => void }) {
  const [{ subscriptionAccounts }] = useState(() => createApiClient(pageBridge as DesktopBridge))
  return (
    <Dialog open onOpenChange={(open) => open || onClose()}>
      <DialogContent size="lg" data-ui-target="settings.subscriptions">
        <DialogHeader>
          <DialogTitle>Subscriptions</DialogTitle>
          <DialogDescription>Your personal plans, available across private agents you own.</DialogDescription>
        </DialogHeader>
        <DialogBody padded={false}>
          <Accounts api={subscriptionAccounts} isClosed={data.disposed} />
        </DialogBody>
      </DialogContent>
    </Dialog>
  )
}

type AccountsApi = ApiClient['subscriptionAccounts']

function Accounts({ api, isClosed }: { api: AccountsApi; isClosed: boolean }) {
  const [provider, setProvider] = useState<PlanProvider>('anthropic')
  const [isAdding, setIsAdding] = useState(false)
  const { data, loading, pending, error, control } = useRecordControl(
    (signal) => api.list({ signal }),
    'Could not load subscriptions.',
  )
  const accounts = (data?.accounts ?? []).filter((account) => account.provider === provider)
  const disabled = isClosed || pending

  /** A change that was made counts also when the accounts cannot be read afterwards. */
  const write = async (change: () => Promise<unknown>) => {
    let isRead = true
    const isSaved = await control.save(async (current) => {
      await change()
      return api.list({}).catch(() => {
        isRead = false
        return current
      })
    }, saveFailure)
    if (isSaved && !isRead) void control.load()
    return isSaved
  }
  const saveClaude = async (token: string, label: string) => {
    const count = () => control.getSnapshot().data?.accounts.length ?? 0
    const before = count()
    const isAnswered = await write(() => api.saveClaude({ token, ...(label && { label }) }))
    if (!isAnswered) {
      // A new account tells that it was saved.
      if (count() <= before) return false
      control.forgetError()
    }
    setIsAdding(false)
    return true
  }
  const change = async (action: () => Promise<unknown>) => {
    if (!(await write(action))) throw new Error(control.getSnapshot().error ?? saveFailure)
  }

  return (
    // As high as the longest of its pages: the dialog would jump between them.
    <div ref={keepFocusInside} className="flex min-h-100">
      <ul aria-label="Subscription provider" className="flex w-44 shrink-0 flex-col gap-0.5 border-e border-line p-2">
        {planProviders.map((each) => (
          <li key={each}>
            <button
              type="button"
              aria-pressed={each === provider}
              onClick={() => {
                setProvider(each)
                setIsAdding(false)
              }}
              className={mergeClassNames(
                'flex h-control-lg w-full cursor-pointer items-center gap-2.5 rounded-md px-2 text-start hovered:bg-fg/5',
                each === provider && 'bg-selected hovered:bg-selected',
                focusOutline,
              )}
            >
              <ModelMakerLogo maker={each} size={18} />
              <Text className="flex-1">{planNames[each]}</Text>
              <Text size="sm" tone="muted" tabular>
                {data ? data.accounts.filter((account) => account.provider === each).length : '—'}
              </Text>
            </button>
          </li>
        ))}
      </ul>
      <div className="flex min-w-0 flex-1 flex-col gap-3 p-4">
        <div className="flex min-h-control-sm items-center gap-2">
          <Text as="h3" weight="medium" className="flex-1">
            {planNames[provider]} accounts
          </Text>
          {isAdding ? (
            <Button variant="ghost" size="compact" icon={ArrowLeft} onClick={() => setIsAdding(false)}>
              Accounts
            </Button>
          ) : (
            <>
              <IconButton
                icon={RefreshCw}
                size="compact"
                label="Refresh subscriptions"
                disabled={disabled || loading}
                onClick={() => void control.load()}
              />
              <Button variant="outline" size="compact" disabled={!data || disabled} onClick={() => setIsAdding(true)}>
                Add account
              </Button>
            </>
          )}
        </div>
        {error && <Callout tone="danger" description={error} />}
        {!data && loading && (
          <Text as="p" role="status" tone="muted">
            Loading your accounts…
          </Text>
        )}
        {data && !isAdding && (
          <AccountList
            key={provider}
            provider={provider}
            accounts={accounts}
            disabled={disabled}
            api={api}
            change={change}
          />
        )}
        {data && isAdding && provider === 'anthropic' && (
          <SubscriptionConnectForm
            provider={provider}
            methods={[]}
            disabled={disabled}
            onStart={() => undefined}
            onSaveClaude={saveClaude}
          />
        )}
        {data && isAdding && provider !== 'anthropic' && !data.connection_agent && (
          <Text as="p" tone="muted">
            Bring a private agent online to connect your {planNames[provider]} plan. Your saved accounts remain
            available here.
          </Text>
        )}
        {data?.connection_agent && isAdding && provider !== 'anthropic' && (
          <AccountSignIn
            key={provider}
            api={api}
            provider={provider}
            agentId={data.connection_agent.id}
            savedIds={data.accounts.map(({ id }) => id)}
            disabled={disabled}
            onSave={async (profileId) => {
              const agentId = data.connection_agent!.id
              if (await write(() => api.importAccount({ agentId, profileId }))) setIsAdding(false)
            }}
          />
        )}
      </div>
    </div>
  )
}

interface AccountListProps {
  provider: PlanProvider
  accounts: readonly SubscriptionAccount[]
  disabled: boolean
  api: AccountsApi
  /** Rejects with what the person has to know. */
  change: (action: () => Promise<unknown>) => Promise<void>
}

function AccountList({ provider, accounts, disabled, api, change }: AccountListProps) {
  const [chosenId, setChosenId] = useState<string | null>(null)
  const chosen = accounts.find(({ id }) => id === chosenId) ?? accounts[0]
  if (!chosen) {
    return (
      <EmptyState
        media={<ModelMakerLogo maker={provider} size={28} />}
        title={`No ${planNames[provider]} account yet`}
        description="Add one to run your private agents on your own plan."
      />
    )
  }
  const agents = chosen.agents ?? []
  return (
    <>
      <div role="radiogroup" aria-label="Subscription account" className="flex flex-col gap-0.5">
        {accounts.map((account) => (
          <SubscriptionAccountRow
            key={account.id}
            account={{ ...account, saved: true }}
            isSelected={account === chosen}
            disabled={disabled}
            onSelect={() => setChosenId(account.id)}
            actions={{
              rename: (label) => change(() => api.rename({ accountId: account.id, label })),
              remove: () => change(() => api.remove({ accountId: account.id })),
            }}
          />
        ))}
      </div>
      <section aria-label="Used by" className="flex flex-col gap-1.5">
        <Text as="h4" size="sm" tone="subtle">
          Used by
        </Text>
        {agents.length === 0 && (
          <Text as="p" tone="muted">
            No agents use this account yet. Choose it from a private agent’s model picker.
          </Text>
        )}
        {agents.map(({ id, name, organization }) => (
          <Text as="p" key={id} breakWords>
            {name} <Text tone="muted">{organization}</Text>
          </Text>
        ))}
      </section>
    </>
  )
}
