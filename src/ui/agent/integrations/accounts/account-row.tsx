import type { ReactNode } from 'react'
import { mergeClassNames } from '#ui/base/kit/core/merge-class-names.ts'
import { focusOutline } from '#ui/base/kit/core/states.ts'
import { IconButton } from '#ui/base/kit/button.tsx'
import { CollapsiblePanel, CollapsibleRoot, HeadlessCollapsibleTrigger as Trigger } from '#ui/base/kit/collapsible.tsx'
import { Icon } from '#ui/base/kit/icon.tsx'
import { ChevronRight, X } from '#ui/base/kit/icons/registry.ts'
import { Text } from '#ui/base/kit/text.tsx'
import { IntegrationProviderLogo } from '#ui/conversation/integrations/provider-logo.tsx'
import type { AppConnection } from '#ui/state/api/records.ts'

export const AppLogo = ({ toolkit }: { toolkit: string }) => <IntegrationProviderLogo toolkit={toolkit} size="md" />

interface RowTextProps {
  name: ReactNode
  detail?: string | null | undefined
  isAlert?: boolean
  /** Else a long detail is cut. */
  wraps?: boolean
}

export interface AppRowProps extends RowTextProps {
  logo: ReactNode
  /** The controls. */
  children?: ReactNode
}

/** One account in a list. */
export function AppRow({ logo, name, detail, isAlert = false, wraps = false, children }: AppRowProps) {
  return (
    <li className="flex min-h-13 items-center gap-3 px-2 py-1.5">
      {logo}
      <div className="min-w-0 flex-1">
        <Text as="p" weight="medium" truncate>
          {name}
        </Text>
        {detail && (
          <Text
            as="p"
            role="status"
            size="sm"
            tone={isAlert ? 'danger' : 'muted'}
            truncate={!wraps}
            title={wraps ? undefined : detail}
            breakWords={wraps}
          >
            {detail}
          </Text>
        )}
      </div>
      {children && <div className="flex shrink-0 items-center gap-1">{children}</div>}
    </li>
  )
}

export interface ExpandableAppRowProps {
  logo: ReactNode
  name: string
  detail: string
  /** Stands beside the row, which it does not open. */
  control: ReactNode
  children: ReactNode
}

/** One account that tells more when it is pressed. */
export function ExpandableAppRow({ logo, name, detail, control, children }: ExpandableAppRowProps) {
  return (
    <CollapsibleRoot render={<li />}>
      <div className="flex items-center gap-3 pe-2">
        <Trigger
          className={mergeClassNames(
            'group/row flex min-h-13 min-w-0 flex-1 cursor-pointer items-center gap-3 rounded-md px-2 py-1.5 text-start',
            focusOutline,
          )}
        >
          {logo}
          <span className="min-w-0 flex-1">
            <span className="flex items-center gap-1">
              <Text weight="medium" truncate>
                {name}
              </Text>
              <Icon
                icon={ChevronRight}
                size="xs"
                className="text-fg-subtle transition-[rotate] duration-move ease-ui-out group-data-panel-open/row:rotate-90 motion-reduce:transition-none"
              />
            </span>
            <Text size="sm" tone="muted" truncate title={detail}>
              {detail}
            </Text>
          </span>
        </Trigger>
        {control}
      </div>
      <CollapsiblePanel>
        <div className="flex flex-col gap-2 ps-14 pe-2 pt-1 pb-3">{children}</div>
      </CollapsiblePanel>
    </CollapsibleRoot>
  )
}

export interface CancelSignInButtonProps {
  connection: AppConnection
  isBusy: boolean
  onCancel: () => void
}

export const CancelSignInButton = ({ connection, isBusy, onCancel }: CancelSignInButtonProps) => (
  <IconButton
    icon={X}
    label={`Cancel sign-in to ${connection.name}`}
    size="compact"
    disabled={isBusy}
    onClick={onCancel}
  />
)
