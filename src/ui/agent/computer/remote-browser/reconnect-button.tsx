import { Button, type ButtonProps } from '#ui/base/kit/button.tsx'

export interface ReconnectButtonProps extends Pick<ButtonProps, 'variant' | 'size'> {
  /** A new connection has been asked for. */
  connecting: boolean
  onReconnect: () => void
}

export const ReconnectButton = ({ connecting, onReconnect, ...look }: ReconnectButtonProps) => (
  <Button {...look} busy={connecting} onClick={onReconnect}>
    {connecting ? 'Connecting…' : 'Reconnect'}
  </Button>
)
