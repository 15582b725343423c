import { memo } from 'react'
import { AppLogo } from '#ui/agent/integrations/accounts/account-row.tsx'
import { CardBody } from '#ui/agent/integrations/card-grid/card-grid.tsx'
import { onFirstClick } from '#ui/base/common/first-click.ts'
import { mergeClassNames } from '#ui/base/kit/core/merge-class-names.ts'
import { disabledState, focusOutline } from '#ui/base/kit/core/states.ts'
import { Badge } from '#ui/base/kit/badge.tsx'
import { Button } from '#ui/base/kit/button.tsx'
import { Icon } from '#ui/base/kit/icon.tsx'
import { ChevronRight, Link2, Settings2 } from '#ui/base/kit/icons/registry.ts'
import { Text } from '#ui/base/kit/text.tsx'
import type { CatalogEntry } from '#ui/state/api/records.ts'
import { providerPresentation } from './catalogue.ts'
import type { OrganizationApp } from './categories.ts'

/** Every card is as high as this. */
export const cardHeight = 148

function Head({ toolkit, name, category }: { toolkit: string; name: string; category?: string }) {
  return (
    <div className="flex items-center gap-3">
      <AppLogo toolkit={toolkit} />
      <div className="min-w-0">
        <Text as="h4" weight="medium" truncate title={name}>
          {name}
        </Text>
        {category && (
          <Text as="p" size="sm" tone="muted" truncate>
            {category}
          </Text>
        )}
      </div>
    </div>
  )
}

const actionClasses = mergeClassNames(
  '-mx-2 mt-auto flex h-control-md cursor-pointer items-center gap-2 rounded-md px-2 text-ui-compact font-medium transition-colors duration-hover hover:bg-surface-hover motion-reduce:transition-none',
  focusOutline,
  disabledState,
)

export interface ProviderCardProps {
  entry: CatalogEntry
  connectedCount: number
  pendingCount: number
  hasAccounts: boolean
  isAdmin: boolean
  /** Something is under way in the Store. */
  isBusy: boolean
  onOpen: (toolkit: string) => void
}

function cardAction({ entry, connectedCount, pendingCount, hasAccounts, isAdmin }: ProviderCardProps): string | null {
  if (isAdmin && connectedCount === 0 && pendingCount > 0) return 'Finish signing in'
  if (hasAccounts) return isAdmin ? 'Manage accounts' : 'View accounts'
  return isAdmin && entry.can_create_account !== false ? 'Connect account' : null
}

/** One app of the catalogue. Most of them stay while somebody types. */
export const ProviderCard = memo(function ProviderCard(props: ProviderCardProps) {
  const { entry, connectedCount, pendingCount, hasAccounts, isBusy, onOpen } = props
  const { category, description } = providerPresentation(entry)
  const { name, disabled_reason: disabledReason } = entry
  const action = cardAction(props)
  const hasBadges = connectedCount > 0 || pendingCount > 0
  // Two lines fit. What the person has to know comes before what the app is.
  const linesLeft = 2 - Number(hasBadges) - Number(disabledReason !== undefined)
  return (
    <CardBody>
      <Head toolkit={entry.toolkit} name={name} category={category} />
      <div className="mt-2 flex flex-col text-ui-compact">
        {hasBadges && (
          <div className="flex h-5 items-center gap-1">
            {connectedCount > 0 && (
              <Badge size="sm" tone="success" dot>
                {connectedCount === 1 ? '1 account' : `${connectedCount} accounts`}
              </Badge>
            )}
            {pendingCount > 0 && (
              <Badge size="sm" tone="warning">
                Finish signing in
              </Badge>
            )}
          </div>
        )}
        {linesLeft > 0 && (
          <p title={description} className={linesLeft === 2 ? 'line-clamp-2 text-fg-muted' : 'truncate text-fg-muted'}>
            {description}
          </p>
        )}
        {disabledReason && (
          <p title={disabledReason} className="truncate text-tone-warning">
            {disabledReason}
          </p>
        )}
      </div>
      {action ? (
        <button
          type="button"
          aria-label={`${action}, ${name}`}
          disabled={!hasAccounts && (isBusy || disabledReason !== undefined)}
          onClick={() => onOpen(entry.toolkit)}
          className={actionClasses}
        >
          <Icon icon={hasAccounts ? Settings2 : Link2} size="sm" tone="muted" />
          <span className="flex-1 text-start">{action}</span>
          <Icon icon={ChevronRight} size="xs" tone="muted" />
        </button>
      ) : (
        <p className="mt-auto flex h-control-md items-center text-ui-compact text-fg-subtle">
          Admin connection required
        </p>
      )}
    </CardBody>
  )
})

export interface OrganizationAppCardProps {
  app: OrganizationApp
  isBusy: boolean
  onOpen: () => void
}

/** An app of the organization's own, whose settings are on the web. */
export const OrganizationAppCard = ({ app, isBusy, onOpen }: OrganizationAppCardProps) => (
  <CardBody className="pb-3">
    <Head toolkit={app.key} name={app.name} />
    <p className="mt-2 line-clamp-2 text-ui-compact text-fg-muted" title={app.description}>
      {app.description}
    </p>
    <Button
      variant="outline"
      size="compact"
      disabled={isBusy}
      className="mt-auto self-start"
      onClick={onFirstClick(onOpen)}
    >
      Open {app.name} settings
    </Button>
  </CardBody>
)
