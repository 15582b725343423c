import type { RosterPlacement } from '#ui/state/api/api-client.ts'
import { iconRegistry } from '#ui/base/kit/icons/registry.ts'
import { Menu, MenuContent, type MenuContentProps, MenuItem, MenuSeparator } from '#ui/base/kit/menu.tsx'
import { rosterMoveFor } from '#ui/state/cache/roster-moves.ts'

/** What the menu and its dialogs must know of an agent, as it was when they opened. */
export interface MenuAgent {
  readonly id: string
  readonly name: string
  readonly sharing_version: number | undefined
  readonly can_manage: boolean
  readonly can_delete: boolean
}

/** Each may reject. What is left out is not offered. */
export interface RosterActions {
  readonly rename?: (agentId: string, name: string, version: number) => Promise<void>
  readonly openSettings?: (agentId: string) => void
  readonly newChat?: (agentId: string) => void
  readonly copyLink?: (agentId: string) => Promise<void>
  readonly remove?: (agentId: string) => Promise<void>
}

export const rosterMoveSteps = [
  { direction: 'up', label: 'Move up' },
  { direction: 'down', label: 'Move down' },
  { direction: 'top', label: 'Move to top' },
] as const

export interface RosterActionsMenuProps {
  agent: MenuAgent
  /** The agents as they are listed. */
  ids: readonly string[]
  actions: RosterActions
  anchor: MenuContentProps['anchor']
  open: boolean
  onClose: () => void
  onRename: () => void
  onCopyLink: () => void
  onMove: (move: RosterPlacement) => void
  onDelete: () => void
  finalFocus: NonNullable<MenuContentProps['finalFocus']>
}

export function RosterActionsMenu({
  agent,
  ids,
  actions: { rename, openSettings, newChat, copyLink, remove },
  anchor,
  open,
  onClose,
  onRename,
  onCopyLink,
  onMove,
  onDelete,
  finalFocus,
}: RosterActionsMenuProps) {
  const hasActions = (rename && agent.can_manage) || openSettings || newChat || copyLink
  return (
    <Menu open={open} onOpenChange={(next) => next || onClose()}>
      <MenuContent aria-label={`${agent.name} actions`} anchor={anchor} finalFocus={finalFocus}>
        {rename && agent.can_manage && (
          <MenuItem icon={iconRegistry.PencilLine} onClick={onRename}>
            Rename
          </MenuItem>
        )}
        {openSettings && (
          <MenuItem icon={iconRegistry.Settings2} onClick={() => openSettings(agent.id)}>
            Settings
          </MenuItem>
        )}
        {newChat && (
          <MenuItem icon={iconRegistry.MessageSquarePlus} onClick={() => newChat(agent.id)}>
            New chat
          </MenuItem>
        )}
        {copyLink && (
          <MenuItem icon={iconRegistry.Link2} onClick={onCopyLink}>
            Copy link
          </MenuItem>
        )}
        {hasActions && <MenuSeparator />}
        {rosterMoveSteps.map(({ direction, label }) => {
          const move = rosterMoveFor(ids, agent.id, direction)
          return (
            <MenuItem key={direction} inset disabled={!move} onClick={() => move && onMove(move)}>
              {label}
            </MenuItem>
          )
        })}
        {remove && agent.can_delete && (
          <>
            <MenuSeparator />
            <MenuItem icon={iconRegistry.Trash2} tone="danger" onClick={onDelete}>
              Delete…
            </MenuItem>
          </>
        )}
      </MenuContent>
    </Menu>
  )
}
