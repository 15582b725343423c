import { useEffect, useState, useSyncExternalStore } from 'react'
import type { LocalStartupStatus } from '#bridge/local-agents.ts'
import { errorText } from '#shared/api-error.ts'
import { type LocalConversationRecord, readInferenceConnection } from '#shared/local-agents/records.ts'
import { flag, listOf } from '#shared/readers.ts'
import { pageBridge } from '#ui/base/common/page-bridge.ts'
import { useAction } from '#ui/base/common/use-action.ts'
import { Button } from '#ui/base/kit/button.tsx'
import { Field } from '#ui/base/kit/field.tsx'
import { Switch } from '#ui/base/kit/switch.tsx'
import { FailureText, Text } from '#ui/base/kit/text.tsx'
import { ask, type LocalAgentClient, tell } from '#ui/state/local-agents/client.ts'
import { createReading } from '../reading.ts'

export interface BackgroundOperationSettingsProps {
  client: LocalAgentClient
  conversation: LocalConversationRecord
}

interface BackgroundState {
  readonly isOn: boolean | null
  readonly startup: LocalStartupStatus | null
  readonly readError: string | null
}

function createBackgroundReading(client: LocalAgentClient) {
  const reading = createReading<BackgroundState>({ isOn: null, startup: null, readError: null })
  return {
    ...reading,
    async read(): Promise<void> {
      const show = reading.begin()
      try {
        show({ isOn: await ask(client, 'background', undefined, flag), readError: null })
        show({ startup: (await pageBridge.localAgentStartup?.status()) ?? null })
      } catch (failure) {
        show({ readError: errorText(failure, 'Background operation could not be read.') })
      }
    },
  }
}

/** Whether the models of the conversation are reached through the application, and so need it. */
function useNeedsDesktop(client: LocalAgentClient, { runtime }: LocalConversationRecord): boolean {
  const connectionId = runtime.kind === 'openclaw' ? runtime.inferenceConnectionId : undefined
  const [isHosted, setIsHosted] = useState(false)
  useEffect(() => {
    if (connectionId === undefined) return
    ask(client, 'inference', undefined, listOf(readInferenceConnection)).then(
      (found) => setIsHosted(found.some(({ id, mode }) => id === connectionId && mode === 'quillmar')),
      () => undefined,
    )
  }, [client, connectionId])
  return isHosted
}

/** What goes on without the application. */
export function BackgroundOperationSettings({ client, conversation }: BackgroundOperationSettingsProps) {
  const [reading] = useState(() => createBackgroundReading(client))
  const { isOn, startup, readError } = useSyncExternalStore(reading.subscribe, reading.getSnapshot)
  const { pending, error, run } = useAction()
  const needsDesktop = useNeedsDesktop(client, conversation)
  useEffect(() => {
    void reading.read()
    return reading.close
  }, [reading])

  /** What holds afterwards is read again, whether the change has succeeded or not. */
  async function change(action: () => Promise<unknown>) {
    await run(action, 'Background operation could not be changed.')
    await reading.read()
  }
  const setBackground = (enabled: boolean) => change(() => tell(client, 'setBackground', { enabled }))
  const setAtLogin = (enabled: boolean) => change(async () => pageBridge.localAgentStartup?.set(enabled))
  const problem = error ?? readError

  return (
    <div className="flex flex-col gap-3 px-2">
      <Field label="Keep Local agents running after quitting Desktop" orientation="horizontal">
        <Switch
          id="local-background"
          tone="neutral"
          checked={isOn ?? false}
          disabled={isOn === null || pending}
          onCheckedChange={(next) => void setBackground(next)}
        />
      </Field>
      {pageBridge.localAgentStartup && (
        <Field label="Start Local agents when I log in" orientation="horizontal">
          <Switch
            id="local-startup"
            tone="neutral"
            checked={startup?.enabled ?? false}
            disabled={!startup || pending || (!startup.enabled && (isOn !== true || startup.unavailable !== undefined))}
            onCheckedChange={(next) => void setAtLogin(next)}
          />
        </Field>
      )}
      {startup?.unavailable !== undefined && (
        <Text as="p" size="sm" tone="muted">
          {startup.unavailable}
        </Text>
      )}
      {startup?.enabled && !startup.running && (
        <div className="flex items-center justify-between gap-2">
          <Text size="sm" tone="muted">
            The login service is stopped.
          </Text>
          <Button
            variant="ghost"
            size="compact-xs"
            flush="end"
            disabled={pending}
            onClick={() => void setAtLogin(true)}
          >
            Restart service
          </Button>
        </div>
      )}
      <Text as="p" size="sm" tone="muted">
        {needsDesktop
          ? 'This conversation uses Quillmar inference and needs Desktop open and signed in to run.'
          : 'Routines run while this computer is awake.'}
      </Text>
      <FailureText>{problem}</FailureText>
    </div>
  )
}
