import { type Ref, useRef } from 'react'
import { IconButton } from '#ui/base/kit/button.tsx'
import { MoreHorizontal, PencilLine, Trash2 } from '#ui/base/kit/icons/registry.ts'
import { Menu, MenuContent, MenuItem, MenuSeparator, MenuTrigger } from '#ui/base/kit/menu.tsx'

export interface DeviceActionsMenuProps {
  name: string
  triggerRef: Ref<HTMLButtonElement>
  onRename: () => void
  /** Only this computer has connections of its own to remove. */
  removeServices?: { readonly disabled: boolean; run(): void } | undefined
  onRemove: () => void
}

export function DeviceActionsMenu({ name, triggerRef, onRename, removeServices, onRemove }: DeviceActionsMenuProps) {
  /** The form or the question that was chosen takes the focus, which the menu must not take back. */
  const hasMovedOn = useRef(false)
  const moveOn = (action: () => void) => () => {
    hasMovedOn.current = true
    action()
  }
  return (
    <Menu
      onOpenChange={(open) => {
        if (open) hasMovedOn.current = false
      }}
    >
      <MenuTrigger
        ref={triggerRef}
        render={<IconButton icon={MoreHorizontal} label={`Actions for ${name}`} size="compact" />}
      />
      <MenuContent align="end" className="min-w-64" finalFocus={() => !hasMovedOn.current}>
        <MenuItem icon={PencilLine} onClick={moveOn(onRename)}>
          Rename
        </MenuItem>
        <MenuSeparator />
        {removeServices && (
          <MenuItem inset disabled={removeServices.disabled} onClick={removeServices.run}>
            Remove local device connections…
          </MenuItem>
        )}
        <MenuItem icon={Trash2} tone="danger" onClick={moveOn(onRemove)}>
          Remove computer…
        </MenuItem>
      </MenuContent>
    </Menu>
  )
}
