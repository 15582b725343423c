import { addDeviceSteps } from '#ui/base/common/device-presentation.ts'
import { Badge } from '#ui/base/kit/badge.tsx'
import { Button } from '#ui/base/kit/button.tsx'
import { Laptop } from '#ui/base/kit/icons/registry.ts'
import { Text } from '#ui/base/kit/text.tsx'
import type { ConnectOffer } from './this-computer/use-this-computer.ts'
import { Alert, Footnote, Note } from './section-parts.tsx'

const connectErrors = {
  revoked: 'This computer was disconnected. Choose Connect this computer to reconnect.',
  unavailable: 'Could not connect this computer. Check your connection and try again.',
}

interface ConnectThisComputerProps extends ConnectOffer {
  /** It is registered, and the person has not said yet what agents may use. */
  isClosed?: boolean
}

export const ConnectThisComputer = ({ pending, disabled, error, run, isClosed }: ConnectThisComputerProps) => (
  <div className="flex flex-col items-start gap-2 py-3">
    <Button variant="primary" icon={Laptop} disabled={disabled} focusableWhenDisabled onClick={() => void run()}>
      {pending ? 'Connecting…' : 'Connect this computer'}
    </Button>
    <Footnote>
      {isClosed
        ? 'No agent can use this computer yet. Connect it to choose what they may use.'
        : 'Authorized agents can run local commands with your OS account’s access. Connect once; disconnect anytime in Devices.'}
    </Footnote>
    {error && <Alert>{connectErrors[error]}</Alert>}
  </div>
)

/** How a computer comes into the list. */
export const AddDevicePanel = ({ connect }: { connect: ConnectOffer | null }) => (
  <div>
    <Text as="h3" size="heading" weight="semibold">
      Add a device
    </Text>
    <Note>
      A device is a computer you connect to Quillmar. Agents you allow can open its projects, run commands and use its
      coding tools, so work happens on your own machine.
    </Note>
    {connect && <ConnectThisComputer {...connect} />}
    <Text as="h4" weight="semibold" className="mt-4">
      {connect ? 'Add another computer' : 'How to add a computer'}
    </Text>
    <ol className="mt-2 mb-3 flex flex-col gap-3">
      {addDeviceSteps.map(({ title, note }, index) => (
        <li key={title} className="flex gap-3">
          <Badge tone="strong" variant="outline" size="sm" className="min-w-5 justify-center px-1">
            {index + 1}
          </Badge>
          <div className="min-w-0">
            <Text as="p" weight="medium">
              {title}
            </Text>
            <Note>{note}</Note>
          </div>
        </li>
      ))}
    </ol>
    <Footnote>Commands run with that computer’s account access. You can remove a computer anytime.</Footnote>
  </div>
)
