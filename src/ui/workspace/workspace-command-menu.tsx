import { lateCode } from '#ui/base/common/late-code.ts'
import type { ConnectedCommandMenuProps } from './command-menu/connected-menu.tsx'
import { useEarlyKeys } from './command-menu/early-keys.ts'

const useCommandMenu = lateCode(() => import('./command-menu/connected-menu.tsx'))

/** What is typed before the menu has come is kept for it. */
export function WorkspaceCommandMenu(props: Omit<ConnectedCommandMenuProps, 'earlyKeys'>) {
  const menu = useCommandMenu(props.open)
  const earlyKeys = useEarlyKeys(props.open, menu !== null, props.onOpenChange)
  return menu && <menu.ConnectedCommandMenu {...props} earlyKeys={earlyKeys} />
}
