import { useRef, useState } from 'react'
import { isBlank } from '#shared/checks.ts'
import { ConfirmDialog } from '#ui/base/common/confirm-dialog.tsx'
import { useAction } from '#ui/base/common/use-action.ts'
import { Button, IconButton } from '#ui/base/kit/button.tsx'
import { mergeClassNames } from '#ui/base/kit/core/merge-class-names.ts'
import { focusOutline } from '#ui/base/kit/core/states.ts'
import { Field } from '#ui/base/kit/field.tsx'
import { MoreHorizontal } from '#ui/base/kit/icons/registry.ts'
import { Input } from '#ui/base/kit/input.tsx'
import { Menu, MenuContent, MenuItem, MenuTrigger } from '#ui/base/kit/menu.tsx'
import { Text } from '#ui/base/kit/text.tsx'
import type { SubscriptionProfile } from '#ui/state/api/records.ts'

export interface AccountActions {
  /** Each rejects with what the person has to know. */
  readonly rename?: (label: string) => Promise<void>
  readonly disconnect?: () => Promise<void>
  readonly remove?: () => Promise<void>
}

export interface AccountRowProps {
  account: SubscriptionProfile
  isSelected: boolean
  isInUse?: boolean
  disabled: boolean
  actions: AccountActions
  onSelect: () => void
}

function stateOf({ usable, saved }: SubscriptionProfile, isInUse: boolean): string {
  if (usable === false) return 'Reconnect needed'
  if (isInUse) return 'In use on this agent'
  return saved ? 'Saved account' : 'Connected'
}

export const accountName = ({ label, email }: SubscriptionProfile): string => label || email || 'Account'

/** One account of the radio list "Subscription account". */
export function SubscriptionAccountRow({
  account,
  isSelected,
  isInUse = false,
  disabled,
  actions: { rename, disconnect, remove },
  onSelect,
}: AccountRowProps) {
  const [asked, setAsked] = useState<'rename' | 'remove' | 'disconnect' | null>(null)
  const name = accountName(account)
  const menuButton = useRef<HTMLButtonElement>(null)
  const close = () => {
    setAsked(null)
    requestAnimationFrame(() => menuButton.current?.focus())
  }

  if (asked === 'rename' && rename) return <RenameAccount name={name} onRename={rename} onClose={close} />
  const details = [account.email !== name && account.email, stateOf(account, isInUse)].filter(Boolean).join(' · ')
  return (
    <div className="flex items-center gap-1">
      <button
        type="button"
        role="radio"
        aria-checked={isSelected}
        disabled={disabled}
        onClick={onSelect}
        className={mergeClassNames(
          'flex min-w-0 flex-1 cursor-pointer flex-col rounded-md px-2 py-1.5 text-start hovered:bg-fg/5 disabled:cursor-not-allowed disabled:opacity-50',
          isSelected && 'bg-selected hovered:bg-selected',
          focusOutline,
        )}
      >
        <Text truncate title={name} weight="medium" className="max-w-full">
          {name}
        </Text>
        <Text size="sm" tone={account.usable === false ? 'warning' : 'muted'} truncate className="max-w-full">
          {details}
        </Text>
      </button>
      {(rename || disconnect || remove) && (
        <Menu>
          <MenuTrigger
            render={
              <IconButton
                ref={menuButton}
                icon={MoreHorizontal}
                size="compact"
                label={`Manage ${name}`}
                disabled={disabled}
              />
            }
          />
          <MenuContent align="end">
            {rename && <MenuItem onClick={() => setAsked('rename')}>Rename account</MenuItem>}
            {disconnect && (
              <MenuItem onClick={() => setAsked('disconnect')}>
                {account.saved ? 'Detach from this agent' : 'Disconnect'}
              </MenuItem>
            )}
            {remove && (
              <MenuItem tone="danger" onClick={() => setAsked('remove')}>
                Remove account
              </MenuItem>
            )}
          </MenuContent>
        </Menu>
      )}
      <ConfirmDialog
        open={asked === 'disconnect'}
        onOpenChange={(open) => open || close()}
        title={account.saved ? 'Detach this account?' : 'Disconnect this account?'}
        description={`This agent can no longer answer on ${name}.`}
        confirmLabel={account.saved ? 'Detach' : 'Disconnect'}
        onConfirm={() => disconnect?.()}
      />
      <ConfirmDialog
        open={asked === 'remove'}
        onOpenChange={(open) => open || close()}
        tone="danger"
        title="Remove this saved account?"
        description="It will stop working on every attached agent. Your agents and history stay."
        confirmLabel="Remove account"
        pendingLabel="Removing…"
        onConfirm={() => remove?.()}
      />
    </div>
  )
}

interface RenameAccountProps {
  name: string
  onRename: (label: string) => Promise<void>
  onClose: () => void
}

function RenameAccount({ name, onRename, onClose }: RenameAccountProps) {
  const [label, setLabel] = useState(name)
  const { pending, error, run } = useAction()

  const save = () =>
    run(async () => {
      await onRename(label.trim())
      onClose()
    }, 'The name could not be saved. Try again.')

  return (
    <form
      onSubmit={(event) => {
        event.preventDefault()
        if (!isBlank(label)) void save()
      }}
      onKeyDown={(event) => {
        if (event.key !== 'Escape' || pending) return
        event.preventDefault()
        event.stopPropagation()
        onClose()
      }}
      className="flex flex-col gap-2 py-1"
    >
      <Field label="Account name" error={error ?? undefined}>
        <Input autoFocus maxLength={160} value={label} readOnly={pending} onValueChange={setLabel} />
      </Field>
      <div className="flex gap-2">
        <Button type="submit" variant="primary" size="compact" busy={pending} disabled={isBlank(label)}>
          Save name
        </Button>
        <Button variant="ghost" size="compact" disabled={pending} onClick={onClose}>
          Cancel
        </Button>
      </div>
    </form>
  )
}
