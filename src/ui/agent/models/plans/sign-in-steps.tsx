import { type FormEvent, useState } from 'react'
import { isBlank } from '#shared/checks.ts'
import { pageBridge } from '#ui/base/common/page-bridge.ts'
import { Button } from '#ui/base/kit/button.tsx'
import { Field } from '#ui/base/kit/field.tsx'
import { Input } from '#ui/base/kit/input.tsx'
import { FailureText, Text } from '#ui/base/kit/text.tsx'
import type { SignInStep, SubscriptionAction, SubscriptionLogin } from '#ui/state/api/records.ts'
import { CopyButton } from './copy-button.tsx'

export interface SignInStepsProps {
  login: SubscriptionLogin
  disabled: boolean
  onAction: (action: SubscriptionAction) => void
}

/** Leads through the sign-in to a provider. */
export function SubscriptionSignInSteps({ login, disabled, onAction }: SignInStepsProps) {
  return (
    <div aria-live="polite" className="flex flex-col gap-3">
      <Content login={login} disabled={disabled} onAction={onAction} />
    </div>
  )
}

function Content({ login, disabled, onAction }: SignInStepsProps) {
  const [failure, setFailure] = useState<string | null>(null)
  const { id, done, status, pending, error, step } = login
  const cancel = () => onAction({ action_name: 'cancel', login_id: id })
  if (error) {
    return (
      <>
        <Text as="p" tone="danger" breakWords>
          {error}
        </Text>
        {!done && (
          <Button variant="outline" size="compact" disabled={disabled} onClick={cancel} className="self-start">
            Cancel connection
          </Button>
        )}
      </>
    )
  }
  if (done) {
    return (
      <Text as="p" tone="muted">
        {status === 'cancelled' ? 'Sign-in cancelled.' : 'Sign-in finished.'} Choose the connected account and model
        below.
      </Text>
    )
  }

  const openPage = async (address: string) => {
    setFailure(null)
    try {
      await pageBridge.openExternal?.(address)
    } catch {
      setFailure('Could not open sign-in. Try again.')
    }
  }

  return (
    <>
      <Text as="p" weight="medium">
        {step?.title ?? 'Connecting subscription…'}
      </Text>
      {step?.message && !step.device_code && (
        <Text as="p" tone="muted" breakWords>
          {step.message}
        </Text>
      )}
      {step?.device_code && (
        <>
          <Text as="p" tone="muted">
            Enter this code on the provider’s sign-in page, then return here.
          </Text>
          <div className="flex items-center gap-3">
            <Text mono size="title" className="select-all">
              {step.device_code}
            </Text>
            <CopyButton
              text={step.device_code}
              label="Copy code"
              onFailure={() => setFailure('Could not copy the code. Select and copy it manually.')}
            />
          </div>
        </>
      )}
      <FailureText>{failure}</FailureText>
      <div className="flex flex-wrap gap-2">
        {step?.external_url && (
          <Button variant="primary" size="compact" onClick={() => void openPage(step.external_url!)}>
            Open sign-in page
          </Button>
        )}
        {step && !pending && (
          <StepAnswer
            key={step.id}
            step={step}
            disabled={disabled}
            onAnswer={(value) =>
              onAction({
                action_name: 'answer',
                login_id: id,
                step_id: step.id,
                ...(value !== undefined && { value }),
              })
            }
          />
        )}
        <Button variant="ghost" size="compact" disabled={disabled} onClick={cancel}>
          Cancel sign-in
        </Button>
      </div>
      {pending && (
        <Text as="p" role="status" size="sm" tone="muted">
          Waiting for sign-in…
        </Text>
      )}
    </>
  )
}

interface StepAnswerProps {
  step: SignInStep
  disabled: boolean
  onAnswer: (value?: string | boolean) => void
}

function StepAnswer({ step: { type, sensitive, options }, disabled, onAnswer }: StepAnswerProps) {
  const [text, setText] = useState('')
  if (type === 'select') {
    return options.map(({ label, value }) => (
      <Button key={value} variant="outline" size="compact" disabled={disabled} onClick={() => onAnswer(value)}>
        {label}
      </Button>
    ))
  }
  if (type !== 'text') {
    return (
      <Button
        variant="outline"
        size="compact"
        disabled={disabled}
        onClick={() => onAnswer(type === 'confirm' ? true : undefined)}
      >
        Continue
      </Button>
    )
  }
  return (
    <form
      autoComplete="off"
      onSubmit={(event: FormEvent) => {
        event.preventDefault()
        if (!isBlank(text)) onAnswer(text.trim())
      }}
      className="flex w-full flex-col gap-2"
    >
      <Field label={sensitive ? 'Sign-in response' : 'Authorization code or callback URL'}>
        <Input type="password" autoComplete="off" value={text} onValueChange={setText} />
      </Field>
      <Button
        type="submit"
        variant="outline"
        size="compact"
        disabled={disabled || isBlank(text)}
        className="self-start"
      >
        Continue
      </Button>
    </form>
  )
}
