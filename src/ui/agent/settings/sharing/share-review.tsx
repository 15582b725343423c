import { useEffect, useId, useRef, useState } from 'react'
import { Button } from '#ui/base/kit/button.tsx'
import { Callout } from '#ui/base/kit/callout.tsx'
import { SettingsList } from '#ui/base/kit/settings-layout.tsx'
import { Switch } from '#ui/base/kit/switch.tsx'
import { Text } from '#ui/base/kit/text.tsx'
import type { KeptConnection } from '#ui/state/api/clients/agents.ts'
import type { ReviewedAccount, SharingReview } from '#ui/state/api/sharing-records.ts'
import { AppLogo } from '../../integrations/accounts/account-row.tsx'
import { connectionPermission } from '../../integrations/accounts/texts.ts'

function accountDetail(account: ReviewedAccount, isKept: boolean): string {
  if (account.keepable_on_share) {
    return isKept ? `Team members could ${connectionPermission(account.toolkit, account.name)}` : 'Stops when you share'
  }
  const reason = account.sharing_status === 'private' ? 'Only private agents can use it' : 'Team accounts only'
  return `Stops when you share · ${reason}`
}

function shareLabel(keptCount: number, isSharing: boolean): string {
  if (isSharing) return 'Sharing…'
  if (keptCount === 0) return 'Share'
  return `Share and keep ${keptCount === 1 ? '1 account' : `${keptCount} accounts`}`
}

export interface ShareReviewPanelProps {
  agentName: string
  review: SharingReview
  isSharing: boolean
  disabled: boolean
  onCancel: () => void
  onShare: (keep: readonly KeptConnection[]) => void
}

/** Asks which of the owner's accounts the agent may go on using once the team can use it. */
export function ShareReviewPanel({
  agentName,
  review: { accounts, team_accounts_only },
  isSharing,
  disabled,
  onCancel,
  onShare,
}: ShareReviewPanelProps) {
  const titleId = useId()
  const panel = useRef<HTMLDivElement>(null)
  const [keep, setKeep] = useState<ReadonlySet<string>>(new Set())
  const kept = accounts.filter(({ id }) => keep.has(id))
  useEffect(() => panel.current?.focus(), [])

  const toggle = (id: string, isKept: boolean) => {
    const next = new Set(keep)
    if (isKept) next.add(id)
    else next.delete(id)
    setKeep(next)
  }

  return (
    <div
      ref={panel}
      role="dialog"
      tabIndex={-1}
      aria-labelledby={titleId}
      onKeyDown={(event) => {
        if (event.key !== 'Escape' || isSharing) return
        event.preventDefault()
        onCancel()
      }}
      className="flex flex-col gap-3 rounded-lg border border-line p-3 outline-none"
    >
      <Text as="h3" id={titleId} weight="medium" breakWords>
        Share {agentName} with your team?
      </Text>
      <Text as="p" tone="muted" breakWords>
        Teammates will chat with {agentName}; you choose who else changes its settings. {agentName} uses these accounts
        because only you can chat with it.{' '}
        {team_accounts_only
          ? 'Your org allows only team accounts on shared agents, so sharing stops your own. Anyone on the team can ask it to use a team account you keep.'
          : 'Sharing stops them unless you keep them. Anyone on the team can ask it to use an account you keep.'}
      </Text>
      <SettingsList as="ul" density="compact">
        {accounts.map((account) => (
          <div key={account.id} className="flex items-center gap-3">
            <AppLogo toolkit={account.toolkit} />
            <div className="min-w-0 flex-1">
              <Text as="p" weight="medium" truncate title={account.name}>
                {account.name}
              </Text>
              <Text as="p" size="sm" tone="muted" breakWords>
                {accountDetail(account, keep.has(account.id))}
              </Text>
            </div>
            {account.keepable_on_share && (
              <Switch
                tone="neutral"
                aria-label={`Keep your ${account.name} for the team`}
                checked={keep.has(account.id)}
                disabled={disabled}
                onCheckedChange={(isKept) => toggle(account.id, isKept)}
              />
            )}
          </div>
        ))}
      </SettingsList>
      {kept.length > 0 && (
        <Callout
          tone="warning"
          description={`What ${agentName} reads with your accounts can come up later in teammates’ chats with it.`}
        />
      )}
      <div className="flex flex-wrap justify-end gap-2">
        <Button variant="ghost" size="compact" disabled={isSharing} onClick={onCancel}>
          Cancel
        </Button>
        <Button
          variant="primary"
          size="compact"
          busy={isSharing}
          disabled={disabled}
          onClick={() => onShare(kept.map(({ id, generation }) => ({ id, generation })))}
        >
          {shareLabel(kept.length, isSharing)}
        </Button>
      </div>
    </div>
  )
}
