import { CardButton, type CardButtonProps } from '../../cards/kit/footer.tsx'
import type { RequestCardProps } from './card-props.ts'
import type { Answering } from './use-answering.ts'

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

interface CancelButtonProps extends Pick<RequestCardProps, 'actions'> {
  answering: Answering
  children?: string
}

/** The person answers nothing, and the agent hears of it. */
export const CancelButton = ({ answering, actions, children = 'Cancel' }: CancelButtonProps) => (
  <RequestButton variant="quiet" isEnabled onPress={() => answering.run(() => actions.decide({ operation: 'cancel' }))}>
    {children}
  </RequestButton>
)
