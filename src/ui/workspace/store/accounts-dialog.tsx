import { AppLogo } from '#ui/agent/integrations/accounts/account-row.tsx'
import { verifiedIdentity } from '#ui/agent/integrations/accounts/texts.ts'
import { onFirstClick } from '#ui/base/common/first-click.ts'
import { Badge } from '#ui/base/kit/badge.tsx'
import { Button } from '#ui/base/kit/button.tsx'
import {
  Dialog,
  DialogBody,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
} from '#ui/base/kit/dialog.tsx'
import { Callout } from '#ui/base/kit/callout.tsx'
import { Icon } from '#ui/base/kit/icon.tsx'
import { CircleCheck, Plus, RefreshCw } from '#ui/base/kit/icons/registry.ts'
import { SettingsList } from '#ui/base/kit/settings-layout.tsx'
import { Text } from '#ui/base/kit/text.tsx'
import { IntegrationProviderLogo } from '#ui/conversation/integrations/provider-logo.tsx'
import type { AppConnection, CatalogEntry } from '#ui/state/api/records.ts'
import { providerPresentation } from './catalogue.ts'

export interface AccountsDialogProps {
  entry: CatalogEntry
  accounts: readonly AppConnection[]
  isAdmin: boolean
  /** What the running action of the Store is about. */
  pending: string | null
  error: string | null
  isOpen: boolean
  onClose: () => void
  onAdd: () => void
  onReconnect: (account: AppConnection) => void
}

/** The organization's accounts at one app. */
export function AccountsDialog(props: AccountsDialogProps) {
  const { entry, accounts, isAdmin, pending, error, isOpen, onClose, onAdd, onReconnect } = props
  const { name, toolkit } = entry
  const canAdd = isAdmin && entry.can_create_account !== false
  return (
    <Dialog open={isOpen} onOpenChange={(open) => !open && onClose()}>
      <DialogContent>
        <DialogHeader>
          <div className="flex items-center gap-3">
            <IntegrationProviderLogo toolkit={toolkit} />
            <div className="min-w-0">
              <DialogTitle>{name} accounts</DialogTitle>
              <Text as="p" tone="muted" className="text-ui-compact">
                {providerPresentation(entry).description}
              </Text>
            </div>
          </div>
          <DialogDescription className="pt-2 text-ui-compact">
            Accounts here are available to your agents.
          </DialogDescription>
        </DialogHeader>
        <DialogBody>
          {error && <Callout tone="danger" description={error} />}
          {accounts.length === 0 ? (
            <Text as="p" tone="muted">
              No accounts connected yet. Add an account to start using {name} with your agents.
            </Text>
          ) : (
            <SettingsList as="ul" density="compact">
              {accounts.map((account) => (
                <StoreAccountRow
                  key={account.id}
                  account={account}
                  isAdmin={isAdmin}
                  pending={pending}
                  onReconnect={() => onReconnect(account)}
                />
              ))}
            </SettingsList>
          )}
        </DialogBody>
        <DialogFooter align="between">
          <Text as="p" tone="muted" className="text-ui-compact">
            {isAdmin ? 'Authorization opens in your browser.' : 'Organization admins can add team accounts.'}
          </Text>
          {canAdd && (
            <Button
              variant="primary"
              icon={Plus}
              busy={pending === toolkit}
              disabled={pending !== null || entry.disabled_reason !== undefined}
              focusableWhenDisabled
              onClick={onFirstClick(onAdd)}
            >
              {pending === toolkit ? 'Opening…' : 'Add account'}
            </Button>
          )}
        </DialogFooter>
      </DialogContent>
    </Dialog>
  )
}

const sharingBadges: Readonly<Record<string, string>> = {
  personal: 'Personal',
  private: 'Private',
  paused: 'Access paused',
}

function sharingOf({ sharing_status: status, team_sharing_enabled: isShared }: AppConnection): string {
  return status ?? (isShared ? 'team' : 'paused')
}

interface StoreAccountRowProps {
  account: AppConnection
  isAdmin: boolean
  pending: string | null
  onReconnect: () => void
}

function StoreAccountRow({ account, isAdmin, pending, onReconnect }: StoreAccountRowProps) {
  const { id, name, status, provider_disabled_reason: disabledReason } = account
  const identity = verifiedIdentity(account)
  const sharing = sharingOf(account)
  const badge = Object.hasOwn(sharingBadges, sharing) ? sharingBadges[sharing] : null
  const reconnect = status === 'pending' ? 'Continue' : 'Reconnect'
  return (
    <div className="flex min-h-11 items-center gap-3">
      <AppLogo toolkit={account.toolkit} />
      <div className="min-w-0 flex-1">
        <div className="flex items-center gap-2">
          <Text weight="medium" truncate title={name}>
            {name}
          </Text>
          {badge && (
            <Badge variant="outline" size="sm">
              {badge}
            </Badge>
          )}
        </div>
        <Text as="p" size="sm" tone="muted" className="flex flex-wrap items-center gap-x-1">
          <AccountStatus status={status} />
          {identity && <span className="wrap-anywhere">· {identity}</span>}
        </Text>
        {disabledReason && (
          <Text as="p" size="sm" tone="warning">
            {disabledReason}
          </Text>
        )}
      </div>
      {isAdmin && account.can_reconnect && (
        <Button
          variant="outline"
          size="compact"
          icon={RefreshCw}
          aria-label={`${reconnect}: ${name}`}
          busy={pending === id}
          disabled={pending !== null}
          focusableWhenDisabled
          onClick={onFirstClick(onReconnect)}
        >
          {pending === id ? 'Reconnecting…' : reconnect}
        </Button>
      )}
    </div>
  )
}

function AccountStatus({ status }: { status: string }) {
  if (status === 'active') {
    return (
      <span className="flex items-center gap-1">
        <Icon icon={CircleCheck} size="xs" tone="success" />
        Connected
      </span>
    )
  }
  if (status === 'pending') return <span className="text-tone-warning">Finish signing in</span>
  return <span className="text-tone-danger">{status.replaceAll('_', ' ')}</span>
}
