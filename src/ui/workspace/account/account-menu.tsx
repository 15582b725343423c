import { useState } from 'react'
import { lateCode } from '#ui/base/common/late-code.ts'
import { Avatar } from '#ui/base/kit/avatar.tsx'
import { IconButton } from '#ui/base/kit/button.tsx'
import { iconRegistry } from '#ui/base/kit/icons/registry.ts'
import { useShell } from '#ui/state/workspace-context.ts'

const useAccountMenuPopup = lateCode(() => import('./account-menu-popup.tsx'))

const label = 'Your account'
const uiTarget = 'account-menu'

export function AccountMenu() {
  const data = useShell((snapshot) => snapshot.data)
  const me = useShell((snapshot) => snapshot.me)
  const hasFailed = useShell((snapshot) => snapshot.error !== null)
  const [isAsked, setIsAsked] = useState(false)
  const popup = useAccountMenuPopup(isAsked)
  const button = (
    <IconButton
      label={label}
      title={me?.name || me?.email || label}
      data-ui-target={uiTarget}
      // Whoever is refused the workspace must still be able to leave it.
      disabled={data === null && !hasFailed}
      shape="circle"
      icon={
        <Avatar
          src={me?.picture_url ?? undefined}
          name={me?.name ?? undefined}
          fallbackIcon={iconRegistry.UserRound}
          decorative
          className="size-7"
        />
      }
      aria-haspopup="menu"
      onClick={popup ? undefined : () => setIsAsked(true)}
      // The menu brings a button of its own, which takes over the keyboard.
      autoFocus={document.activeElement?.getAttribute('data-ui-target') === uiTarget}
    />
  )
  return popup ? <popup.AccountMenuPopup label={label} trigger={button} defaultOpen={isAsked} /> : button
}
