import { type Ref, useMemo, useState } from 'react'
import { errorText } from '#shared/api-error.ts'
import { ConversationModelPicker } from '#ui/agent/models/conversation-model-picker.tsx'
import { focusComposer } from '#ui/conversation/composer/composer-focus.ts'
import { createAttachmentUploader } from '#ui/conversation/composer/uploads/attachment-uploader.ts'
import { AgentAvatar } from '#ui/base/avatars/agent-avatar.tsx'
import { lateCode } from '#ui/base/common/late-code.ts'
import { lateComponent } from '#ui/base/common/late-component.tsx'
import {
  type ComposerCall,
  MessageComposer,
  type MessageComposerHandle,
} from '#ui/conversation/composer/message-composer.tsx'
import { waitForLastMessage } from '#ui/conversation/composer/send-rules.ts'
import { IconButton } from '#ui/base/kit/button.tsx'
import { iconRegistry } from '#ui/base/kit/icons/registry.ts'
import type { WorkspaceSnapshot } from '#ui/state/controller/types.ts'
import { isStopCommand } from '#ui/state/delivery/composer-rules.ts'
import { useComposerState, useShell, useWorkspace } from '#ui/state/workspace-context.ts'
import { ConversationNotice } from '../chrome/conversation-notice.tsx'
import { canShowSidePanel } from '../side-panel/side-panel.ts'
import { useSidePanel } from '../side-panel/side-panel-context.ts'
import { useBrowserAside } from '../browser/browser-context.ts'
import { AgentHost } from './late-agent-host.ts'
import { useSelectedAgent } from './use-selected-agent.ts'

const useExecutionChip = lateCode(() => import('#ui/agent/threads/thread/execution-chip.tsx'), { isOptional: true })

const AvatarDialog = lateComponent(
  async () => (await import('#ui/agent/settings/avatar/avatar-dialog.tsx')).AvatarDialog,
  { isRare: true },
)

export interface ConversationComposerHostProps {
  ref?: Ref<MessageComposerHandle>
  /** Where the button for calls stands. Without it, in the composer. */
  callTrigger?: HTMLElement | null | undefined
}

/** The composer of the open conversation. It alone follows what is typed. */
export function ConversationComposerHost({ ref, callTrigger }: ConversationComposerHostProps) {
  const agentId = useShell(({ page }) => page?.selected_agent?.id)
  const conversationId = useShell((snapshot) => snapshot.conversationId)
  const organizationId = useShell((snapshot) => snapshot.organizationId)
  const hasConversation = useShell(({ conversation }) => conversation !== null)
  if (agentId === undefined || organizationId === null || !hasConversation) return null
  return (
    <div className="mx-auto w-[min(100%-3rem,var(--container-talk))] shrink-0 pb-3">
      <AgentComposer
        key={JSON.stringify([agentId, conversationId])}
        ref={ref}
        {...{ agentId, conversationId, organizationId, callTrigger }}
      />
    </div>
  )
}

/** They open a view of the side panel. */
const sidePanelButtons = [
  { view: 'skills', icon: iconRegistry.MagicWand, label: 'Skills' },
  { view: 'apps', icon: iconRegistry.PlugSocket, label: 'Apps' },
  { view: 'setup', icon: iconRegistry.SlidersHorizontal, label: 'Setup' },
] as const

const canSend = ({ conversation }: WorkspaceSnapshot) => conversation?.canSend ?? false

/** While a message is on its way, the next one can be written. */
const isDisabled = (snapshot: WorkspaceSnapshot) => !canSend(snapshot) || (snapshot.pending && !snapshot.sending)

/** The agent can be stopped also while a message waits for it. */
const isActionDisabled = (snapshot: WorkspaceSnapshot) =>
  snapshot.sending
    ? !isStopCommand(snapshot.text, snapshot.attachments) && waitForLastMessage
    : !canSend(snapshot) || snapshot.pending

function AgentComposer({
  agentId,
  conversationId,
  organizationId,
  callTrigger,
  ref,
}: {
  agentId: string
  conversationId: string
  organizationId: string
  callTrigger: HTMLElement | null | undefined
  ref: Ref<MessageComposerHandle> | undefined
}) {
  const { workspace, api } = useWorkspace()
  const agent = useSelectedAgent()
  const agentName = agent?.name ?? ''
  const sidePanel = useSidePanel()
  const hasSidePanel = useShell(canShowSidePanel)
  const browser = useBrowserAside()
  const requesterUserId = useShell(({ session }) => (session.state === 'signed_in' ? session.userId : undefined))
  const held = useComposerState((snapshot) => snapshot.held)
  const text = useComposerState((snapshot) => snapshot.text)
  const attachments = useComposerState((snapshot) => snapshot.attachments)
  const execution = useShell(({ conversation }) => conversation?.conversation.thread?.execution)
  const chip = useExecutionChip(Boolean(execution))
  const [refusal, setRefusal] = useState<string | null>(null)
  const [avatarWish, setAvatarWish] = useState<{ readonly description: string | null } | null>(null)

  const upload = useMemo(
    () =>
      requesterUserId === undefined
        ? undefined
        : createAttachmentUploader(api.conversations, { organizationId, agentId, requesterUserId }),
    [api, organizationId, agentId, requesterUserId],
  )

  // The same as long as nothing about it changes: its button would render with each letter, and be it in the header.
  const call = useMemo(
    (): ComposerCall => ({
      createSession: (signal) => workspace.callSession(agentId, signal),
      ask: (message, signal) => workspace.callRequest(agentId, message, signal, conversationId, browser.context()),
      avatar: <AgentAvatar agent={agent} className="size-7" />,
      triggerContainer: callTrigger,
      triggerVariant: 'ghost',
    }),
    [workspace, browser, agentId, conversationId, agent, callTrigger],
  )

  async function submit() {
    setRefusal(null)
    // A button that was pressed is disabled or gone now, and the person writes on.
    if (document.activeElement instanceof HTMLButtonElement) focusComposer(agentId)
    try {
      await workspace.send(null, agentId, conversationId, browser.context())
    } catch (error) {
      setRefusal(errorText(error, 'The message could not be sent.'))
    }
  }

  return (
    <>
      <MessageComposer
        ref={ref}
        agentName={agentName}
        // Else nothing here says why it takes no message.
        inputLabel={agent?.status === 'paused' ? `${agentName} is paused` : undefined}
        commandScope={JSON.stringify([organizationId, agentId, conversationId])}
        loadCommands={(signal, kind, query) => workspace.commands(agentId, signal, kind, query)}
        draft={held ? { ...held, operation: true } : { text, attachments }}
        disabled={useComposerState(isDisabled)}
        actionDisabled={useComposerState(isActionDisabled)}
        upload={upload}
        voice={{
          createSession: (signal) => workspace.transcriptionSession(agentId, signal),
          onTranscript: (text) => workspace.send(text, agentId, conversationId, browser.context()),
        }}
        call={call}
        avatar={agent?.can_manage ? { open: (description) => setAvatarWish({ description }) } : undefined}
        renderControls={(chooseFiles, locked) => (
          <>
            <IconButton
              icon={iconRegistry.Paperclip}
              label="Add files"
              size="compact"
              disabled={locked}
              onClick={chooseFiles}
            />
            {sidePanelButtons.map(({ view, icon, label }) => (
              <IconButton
                key={view}
                icon={icon}
                label={label}
                size="compact"
                disabled={!hasSidePanel}
                onClick={() => sidePanel.openView(view)}
              />
            ))}
            <ConversationModelPicker organizationId={organizationId} agentId={agentId} disabled={locked} />
            {chip && <chip.ExecutionChip execution={execution} />}
          </>
        )}
        notice={
          refusal && (
            <div className="pb-2">
              <ConversationNotice message={refusal} onDismiss={() => setRefusal(null)} />
            </div>
          )
        }
        onChange={(update) => workspace.setComposer(agentId, update, conversationId)}
        onSubmit={() => void submit()}
      />
      {avatarWish && (
        <AgentHost fallback={null}>
          <AvatarDialog fallback={null} {...avatarWish} onClose={() => setAvatarWish(null)} />
        </AgentHost>
      )}
    </>
  )
}
