import { CardButton, type CardButtonProps } from '../../cards/kit/footer.tsx'

/** A button that keeps the focus while it cannot be pressed. */
export function RequestButton({
  isEnabled,
  onPress,
  ...props
}: Omit<CardButtonProps, 'onClick' | 'disabled'> & { isEnabled: boolean; onPress: () => void }) {
  return (
    <CardButton
      {...props}
      aria-disabled={!isEnabled || undefined}
      onClick={() => {
        if (isEnabled) onPress()
      }}
    />
  )
}
