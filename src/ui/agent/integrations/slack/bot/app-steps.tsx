import { type ReactNode, useState } from 'react'
import { errorText } from '#shared/api-error.ts'
import { mergeClassNames } from '#ui/base/kit/core/merge-class-names.ts'
import { Icon } from '#ui/base/kit/icon.tsx'
import { Check } from '#ui/base/kit/icons/registry.ts'
import { Text, VisuallyHidden } from '#ui/base/kit/text.tsx'
import { checked, slackAnswer, type SlackApp, type SlackSettings } from '#ui/state/api/channel-records.ts'
import { usePanelAgent } from '../../../panel/use-panel-agent.ts'
import { useSlackChange } from '../use-slack-change.ts'
import type { AppActions } from './app-actions.ts'
import { AppRows } from './app-rows.tsx'
import { PinnedError } from './pinned-error.tsx'
import { CredentialsStep, EventsStep, PrepareStep } from './step-contents.tsx'

type StepState = 'done' | 'current' | 'next'

function stepStates(app: SlackApp, isReplacing: boolean): readonly [StepState, StepState, StepState] {
  const { prepared, configured, connected } = app
  return [
    prepared ? 'done' : 'current',
    prepared && (!configured || isReplacing) ? 'current' : configured ? 'done' : 'next',
    connected ? 'done' : configured && !isReplacing ? 'current' : 'next',
  ]
}

/** The way to a Slack app of the agent's own. Once it works, only its settings are left. */
export function AppSteps({ settings, children }: { settings: SlackSettings; children: ReactNode }) {
  const { api, call } = usePanelAgent()
  const { app } = settings
  const { pending, error, fieldErrors, clearErrors, run, refresh } = useSlackChange('Unable to update the Slack app.')
  const [isReplacing, setIsReplacing] = useState(false)
  const [changeCount, setChangeCount] = useState(0)
  const [check, setCheck] = useState<AppActions['check']>('none')
  const [checkError, setCheckError] = useState<string | null>(null)

  const send = (body: object) => {
    setCheckError(null)
    setCheck('none')
    void run(
      async () => checked(slackAnswer, await api.integrations.updateSlackApp({ ...call, body: { ...body } })).message,
      () => {
        setIsReplacing(false)
        setChangeCount((count) => count + 1)
      },
    )
  }
  const actions: AppActions = {
    isSaving: pending,
    fieldErrors,
    prepare: () => send({ action: 'prepare' }),
    connect: (credentials) => send({ action: 'connect', expected_version: app.version, ...credentials }),
    disconnect: () => send({ action: 'disconnect', expected_version: app.version }),
    check,
    checkConnection() {
      clearErrors()
      setCheck('running')
      refresh().then(
        () => {
          setCheckError(null)
          setCheck('unverified')
        },
        (failure: unknown) => {
          setCheckError(errorText(failure, 'Unable to refresh the connection.'))
          setCheck('none')
        },
      )
    },
    replace: () => setIsReplacing(true),
    cancelReplacing() {
      setIsReplacing(false)
      clearErrors()
    },
  }
  const [first, second, third] = stepStates(app, isReplacing)
  const shownError = error ?? checkError
  return (
    <>
      {(!app.connected || isReplacing) && (
        <ol className="flex flex-col gap-1">
          <Step number={1} title="Prepare the Slack app" state={first}>
            <PrepareStep app={app} actions={actions} />
          </Step>
          <Step number={2} title="Install it and connect the bot" state={second}>
            {/* Its fields are empty again after each success, also when the set-up cannot be read then. */}
            <CredentialsStep key={changeCount} settings={settings} actions={actions} isReplacing={isReplacing} />
          </Step>
          <Step number={3} title="Verify events" state={third}>
            <EventsStep app={app} actions={actions} />
          </Step>
        </ol>
      )}
      {children}
      {!isReplacing && <AppRows settings={settings} actions={actions} />}
      <PinnedError error={shownError} />
    </>
  )
}

interface StepProps {
  number: number
  title: string
  state: StepState
  children: ReactNode
}

function Step({ number, title, state, children }: StepProps) {
  const isDone = state === 'done'
  return (
    <li aria-current={state === 'current' ? 'step' : undefined} className="flex gap-3">
      <span
        aria-hidden
        className={mergeClassNames(
          'grid size-6 shrink-0 place-items-center rounded-full border border-line text-ui-sm tabular-nums',
          state === 'current' && 'border-fg bg-fg text-bg',
          state === 'next' && 'text-fg-subtle',
        )}
      >
        {isDone ? <Icon icon={Check} size="xs" /> : number}
      </span>
      <div className="min-w-0 flex-1 pb-4">
        <Text as="h4" weight="medium" tone={state === 'current' ? 'default' : 'muted'} className="pt-0.5">
          <VisuallyHidden>{isDone ? `Step ${number}, done: ` : `Step ${number}: `}</VisuallyHidden>
          {title}
        </Text>
        {state === 'current' && <div className="flex flex-col gap-4 pt-3">{children}</div>}
      </div>
    </li>
  )
}
