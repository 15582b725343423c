import { pageBridge } from '#ui/base/common/page-bridge.ts'
import { Button } from '#ui/base/kit/button.tsx'
import { FailureText, Text } from '#ui/base/kit/text.tsx'
import type { ComputerControl } from './use-computer-control.ts'

const texts = new Map([
  ['off', 'Allows agents using this OpenClaw connection to see and control this desktop.'],
  ['other-connection', 'Computer control is enabled for another OpenClaw connection.'],
  ['enabled', 'Checking the native driver…'],
  ['stopping', 'Stopping computer control…'],
  ['permission-required', 'Allow Accessibility and Screen Recording for Quillmar in System Settings.'],
  ['session-unavailable', 'Unlock and wake this Mac to use computer control.'],
])

const readinessTexts = new Map([
  ['ready', 'The native driver is ready. The selected model must support vision.'],
  ['unavailable', 'OpenClaw could not access this desktop. Check your desktop session and permissions.'],
])

const switches = new Map([
  ['enabled', 'Turn off computer control'],
  ['other-connection', 'Use this connection'],
  ['off', 'Turn on computer control'],
])

export interface ComputerControlRowProps {
  computer: ComputerControl
  /** Another file is being chosen. */
  isChangingFile: boolean
}

export function ComputerControlRow({ computer, isChangingFile }: ComputerControlRowProps) {
  const { state, readiness, error, isChanging } = computer
  if (state === 'unsupported' || (state === null && !error)) return null
  const isOn = state === 'enabled'
  const action = switches.get(state ?? '')
  const description = (isOn && readinessTexts.get(readiness ?? '')) || texts.get(state ?? '')
  return (
    <section aria-label="Computer control" className="flex flex-col items-start gap-1">
      <Text weight="medium">Computer control</Text>
      {description && (
        <Text as="p" size="sm" tone="muted">
          {description}
        </Text>
      )}
      <FailureText>{error}</FailureText>
      {state === 'permission-required' && pageBridge.requestLocalComputerPermission && (
        <div className="flex flex-wrap gap-1">
          <Button variant="outline" size="compact" onClick={() => void computer.allow('accessibility')}>
            Accessibility
          </Button>
          <Button variant="outline" size="compact" onClick={() => void computer.allow('screen-recording')}>
            Screen Recording
          </Button>
        </div>
      )}
      {action && (
        <Button
          variant="outline"
          size="compact"
          disabled={isChanging || (!isOn && isChangingFile)}
          onClick={() => void computer.set(!isOn)}
        >
          {action}
        </Button>
      )}
    </section>
  )
}
