import { type RefObject, useEffect, useEffectEvent, useRef, useState, useSyncExternalStore } from 'react'
import { errorText } from '#shared/api-error.ts'
import {
  type LocalAgentRecord,
  type LocalConversationRecord,
  type LocalOperation,
  readLocalCommand,
} from '#shared/local-agents/records.ts'
import { listOf } from '#shared/readers.ts'
import { focusWhenReady } from '#ui/base/common/focus-when-ready.ts'
import { IconButton } from '#ui/base/kit/button.tsx'
import { iconRegistry } from '#ui/base/kit/icons/registry.ts'
import { PillTrigger } from '#ui/base/kit/pill-trigger.tsx'
import { Text } from '#ui/base/kit/text.tsx'
import type { LoadSuggestions } from '#ui/conversation/composer/mentions/suggestion-cache.ts'
import { MessageComposer, type MessageComposerHandle } from '#ui/conversation/composer/message-composer.tsx'
import { MessageTextField } from '#ui/conversation/composer/text-field.tsx'
import { ask, type LocalAgentClient, type LocalFileAccess, tell } from '#ui/state/local-agents/client.ts'
import type { FileChoice, LocalComposerStore } from '#ui/state/local-agents/composer-store.ts'
import { readConversationsAhead } from '#ui/state/local-agents/conversations-store.ts'
import { localRuntimeNames } from '#ui/state/local-agents/runtimes.ts'
import { type CodexModels, CodexModelSwitch } from './codex-model-switch.tsx'
import { type createPictureLoaders, importFiles } from './files.ts'
import { type ConversationState, sendStateOf } from './send-rules.ts'

/** The views of the side panel that the message box leads to. */
const viewButtons = [
  { view: 'skills', icon: iconRegistry.MagicWand, label: 'Skills' },
  { view: 'apps', icon: iconRegistry.PlugSocket, label: 'Integrations' },
  { view: 'setup', icon: iconRegistry.SlidersHorizontal, label: 'Agent settings' },
] as const
export type ComposerView = (typeof viewButtons)[number]['view'] | 'model'

const commandPrefixes = { codex: ['$'], claude: ['/'], openclaw: ['/', '$'] } as const

export interface LocalComposerProps {
  client: LocalAgentClient
  conversation: LocalConversationRecord
  composer: LocalComposerStore
  agentName: string
  peers: readonly LocalAgentRecord[]
  access: LocalFileAccess
  pictureOf: ReturnType<typeof createPictureLoaders>
  state: ConversationState
  /** What the Stop button ends. */
  activeTurnId: string | undefined
  error: string | null
  onError: (error: string | null) => void
  /** A message of this conversation was taken. */
  onSent: (operation: LocalOperation) => void
  onOpenView?: ((view: ComposerView) => void) | undefined
  codexModels?: CodexModels | undefined
  /** Gets the message box, for files that are dropped beside it. */
  box: RefObject<MessageComposerHandle | null>
}

/** The message box of a Local conversation. It alone follows what is typed. */
export function LocalComposer({ client, conversation, composer, peers, access, box, ...props }: LocalComposerProps) {
  const { state, activeTurnId, pictureOf, error, onError, onOpenView } = props
  const held = useSyncExternalStore(composer.subscribe, composer.getSnapshot)
  const [notice, setNotice] = useState<string | null>(null)
  const [saveError, setSaveError] = useState<string | null>(null)
  /** The message was sent before the conversation was read. */
  const isDue = useRef(false)
  const { draft, attachments } = held.content
  const { recipient, problem, canSend, canChooseFiles } = sendStateOf(held, state)
  const { id: threadId, runtime } = conversation
  const isCodex = runtime.kind === 'codex'
  const modelLabel = runtime.model || localRuntimeNames[runtime.kind]
  const { attachLocalAgentFiles, importLocalAgentFile } = access

  const write = (change: Parameters<LocalComposerStore['write']>[0]) =>
    composer.write(change).then(
      () => setSaveError(null),
      (reason: unknown) => setSaveError(errorText(reason, 'What you write could not be saved.')),
    )
  const edit = (text: string) => {
    // Whoever writes on is not done with it.
    isDue.current = false
    setNotice(null)
    void write({ draft: text })
  }

  /** Gives the focus back to the field, which may still be locked. Whoever has left what was `pressed` stays there. */
  const writeOn = (pressed: Element | null) =>
    focusWhenReady(pressed ?? document.body, () => box.current?.focusTarget() ?? null)

  async function send() {
    isDue.current = !state.isReady
    if (!canSend) return
    const name = peers.find(({ id }) => id === recipient)?.name
    const inbox = name === undefined ? 'the Local inbox' : `${name}’s inbox`
    onError(null)
    setSaveError(null)
    setNotice(recipient === null ? null : `Sending to ${inbox}…`)
    // A button that was pressed is another one now, and the person writes on.
    if (document.activeElement instanceof HTMLButtonElement) box.current?.focusTarget()?.focus()
    try {
      const operation = await composer.send((taken) => taken.threadId === threadId && props.onSent(taken))
      const isElsewhere = operation !== null && operation.threadId !== threadId
      // Its inbox may be a new conversation.
      if (isElsewhere && recipient !== null) void readConversationsAhead(client, recipient)
      setNotice(isElsewhere ? `Sent to ${inbox}.` : null)
    } catch (reason) {
      setNotice(null)
      onError(errorText(reason, 'The message could not be sent.'))
    }
  }

  const sendDue = useEffectEvent(() => {
    if (isDue.current) void send()
  })
  useEffect(() => {
    if (state.isReady) sendDue()
  }, [state.isReady])

  async function attach(choose: (room: number) => Promise<FileChoice>) {
    const pressed = document.activeElement
    onError(null)
    setSaveError(null)
    try {
      onError((await composer.attach(choose)) ?? null)
    } catch (reason) {
      onError(errorText(reason, 'The files could not be added.'))
    }
    // The person writes about the files.
    writeOn(pressed)
  }

  async function stop(operationId: string) {
    // Whoever stops an agent mostly tells it why.
    writeOn(document.activeElement)
    try {
      await tell(client, 'stop', { operationId })
    } catch (reason) {
      onError(errorText(reason, 'The agent could not be stopped.'))
    }
  }

  const loadCommands: LoadSuggestions = async (_, kind) => {
    const input = { threadId, ...(kind === 'agents' && { mentions: true as const }) }
    const commands = await ask(client, 'commands', input, listOf(readLocalCommand))
    return commands.map(({ name, display_name = name, description = '', source }) => ({
      ...{ name, display_name, description, source },
      skill_model_visible: source === 'skill',
    }))
  }

  const shownError = error ?? saveError
  return (
    <MessageComposer
      ref={box}
      agentName={props.agentName}
      draft={{ text: draft }}
      // Whoever opens a conversation writes at once, while it is still being read.
      actionDisabled={state.isReady && !canSend}
      submitLabel={recipient === null ? undefined : 'Send to agent'}
      onStop={activeTurnId === undefined ? undefined : () => void stop(activeTurnId)}
      onChange={(update) => edit(update({ text: draft }).text)}
      onSubmit={() => void send()}
      renderTextarea={(field) => (
        <MessageTextField
          textarea={field}
          onInsert={edit}
          commandScope={threadId}
          loadCommands={loadCommands}
          localAgents={peers}
          commandPrefixes={commandPrefixes[runtime.kind]}
          allowSlashNamespaces={runtime.kind === 'claude'}
          codex={isCodex}
        />
      )}
      nativeFiles={{
        items: attachments.map((asset) => ({ id: asset.id, name: asset.name, loadPreview: pictureOf(asset) })),
        busy: held.attaching,
        canChoose: canChooseFiles,
        choose: () => attachLocalAgentFiles && void attach((room) => attachLocalAgentFiles(room)),
        remove: (id) => void write({ attachments: attachments.filter((each) => each.id !== id) }),
        add:
          isCodex && importLocalAgentFile
            ? (files, folders) => void attach((room) => importFiles(files, folders, room, importLocalAgentFile))
            : undefined,
      }}
      renderControls={(chooseFiles, locked) => (
        <>
          {attachLocalAgentFiles && (
            <IconButton
              icon={iconRegistry.Paperclip}
              label="Add files"
              size="compact"
              disabled={locked || !canChooseFiles}
              onClick={chooseFiles}
            />
          )}
          {onOpenView &&
            viewButtons.map(({ view, icon, label }) => (
              <IconButton key={view} icon={icon} label={label} size="compact" onClick={() => onOpenView(view)} />
            ))}
          {props.codexModels ? (
            <CodexModelSwitch
              {...{ client, conversation }}
              models={props.codexModels}
              disabled={locked || !state.isReady || state.isBusy || state.isUndecided}
            />
          ) : (
            onOpenView && (
              <PillTrigger
                tone="plain"
                label={modelLabel}
                aria-label={`Model settings, ${modelLabel}`}
                onClick={() => onOpenView('model')}
              />
            )
          )}
        </>
      )}
      notice={
        <>
          {shownError && <Line isAlert>{shownError}</Line>}
          {notice && <Line>{notice}</Line>}
          {problem && <Line isAlert>{problem}</Line>}
        </>
      }
    />
  )
}

const Line = ({ isAlert = false, children }: { isAlert?: boolean; children: string }) => (
  <Text
    as="p"
    role={isAlert ? 'alert' : 'status'}
    size="sm"
    tone={isAlert ? 'danger' : 'muted'}
    breakWords
    className="px-3.5 pb-2"
  >
    {children}
  </Text>
)
