import { useState } from 'react'
import { Button } from '#ui/base/kit/button.tsx'
import {
  Menu,
  MenuContent,
  MenuGroup,
  MenuGroupLabel,
  MenuItem,
  MenuSeparator,
  MenuText,
  MenuTrigger,
} from '#ui/base/kit/menu.tsx'
import { connectionPermission } from './texts.ts'

export interface ConnectButtonProps {
  name: string
  toolkit: string
  agentName: string
  /** The kind of account that the person would add; null when they cannot. */
  as: string | null
  isPrivateAgent: boolean
  isBusy: boolean
  isDisabled: boolean
  onConnect: () => void
}

/** Connects an app. Before an agent of the team gets it, the person reads who else could use it then. */
export function ConnectButton(props: ConnectButtonProps) {
  const { name, toolkit, agentName, as, isPrivateAgent, isBusy, isDisabled, onConnect } = props
  const isPersonal = as === 'personal'
  const isPlain = as === null || isPrivateAgent
  const [hasAsked, setHasAsked] = useState(false)
  const button = (
    <Button
      variant="outline"
      size="compact"
      aria-label={`Connect ${name} to ${agentName}`}
      busy={isBusy}
      disabled={isDisabled || as === null}
      {...(isPlain ? { onClick: onConnect } : { 'aria-haspopup': 'menu', onClick: () => setHasAsked(true) })}
    >
      {isBusy ? 'Connecting…' : 'Connect'}
    </Button>
  )
  // A long list would be slow with a menu for each of its buttons.
  if (isPlain || !hasAsked) return button
  return (
    <Menu defaultOpen>
      <MenuTrigger render={button} />
      <MenuContent align="end" className="max-w-72">
        <MenuGroup>
          <MenuGroupLabel className="text-fg">
            {isPersonal ? `Add your ${name} to ${agentName}?` : `Add ${name} to ${agentName}?`}
          </MenuGroupLabel>
          <MenuText>
            {agentName} is a team agent. Anyone who chats with it can ask it to {connectionPermission(toolkit, name)}
            {!isPersonal && ' with the account you sign in with'}.
          </MenuText>
        </MenuGroup>
        <MenuSeparator />
        <MenuItem onClick={onConnect}>Sign in and add to {agentName}</MenuItem>
      </MenuContent>
    </Menu>
  )
}
