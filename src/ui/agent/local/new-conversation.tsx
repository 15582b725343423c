import { type FormEvent, useState } from 'react'
import { isBlank } from '#shared/checks.ts'
import type { CodexConversationChoice, LocalAgentRecord } from '#shared/local-agents/records.ts'
import { useKeptState } from '#ui/base/common/kept-state.ts'
import { Button } from '#ui/base/kit/button.tsx'
import {
  Dialog,
  DialogBody,
  DialogClose,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
} from '#ui/base/kit/dialog.tsx'
import { Field } from '#ui/base/kit/field.tsx'
import { Select } from '#ui/base/kit/select.tsx'
import { FailureText } from '#ui/base/kit/text.tsx'
import { Textarea } from '#ui/base/kit/textarea.tsx'
import type { LocalAgentClient } from '#ui/state/local-agents/client.ts'
import { longestDraft } from '#ui/state/local-agents/composer-store.ts'
import { localRuntimeNames } from '#ui/state/local-agents/runtimes.ts'
import { useShell } from '#ui/state/workspace-context.ts'
import { ProjectFolderField } from './settings/folder-field.tsx'
import { LocalRuntimeModelField } from './settings/runtime-model-field.tsx'

const connections = [
  { value: 'managed', label: 'Start Codex for this conversation' },
  { value: 'running', label: 'Use the running Codex app server' },
] as const

export interface LocalConversationCreateDialogProps {
  open: boolean
  /** For whom it is. Without one, Codex runs it. */
  agent?: LocalAgentRecord | undefined
  client: LocalAgentClient
  /** It is being created. */
  pending: boolean
  error: string | null
  onClose: () => void
  /** Null: as the agent is set up. Whether it was created. */
  onCreate: (codex: CodexConversationChoice | null) => Promise<boolean>
}

/** Asks what runs a new conversation. */
export function LocalConversationCreateDialog({ open, ...props }: LocalConversationCreateDialogProps) {
  return (
    <Dialog open={open} onOpenChange={(next) => !next && !props.pending && props.onClose()}>
      <DialogContent size="sm" showClose={!props.pending} data-local-agent-surface data-sensitive>
        <ConversationForm {...props} />
      </DialogContent>
    </Dialog>
  )
}

function ConversationForm(props: Omit<LocalConversationCreateDialogProps, 'open' | 'onClose'>) {
  const { agent, client, pending, error, onCreate } = props
  const orletId = useShell(({ page }) => page?.selected_agent?.id)
  const [isCodex, setIsCodex] = useState(!agent)
  const [folder, setFolder] = useState(agent?.folder ?? '')
  const [model, setModel] = useState(agent?.runtime.kind === 'codex' ? (agent.runtime.model ?? '') : '')
  const [appServer, setAppServer] = useState<'running' | undefined>()
  const keptBy = useShell(({ data }) => data?.queryClient)
  const [draft, setDraft, forgetDraft] = useKeptState(keptBy, `first-message:${agent?.id ?? orletId}`, () => '')
  const [folderError, setFolderError] = useState<string | null>(null)
  const canCreate = !isCodex || !isBlank(folder)
  const problem = error ?? folderError

  async function submit(event: FormEvent) {
    event.preventDefault()
    if (pending || !canCreate) return
    const codex = { folder, draft, ...(model && { model }), ...(appServer && { appServer }) }
    if ((await onCreate(isCodex ? codex : null)) && isCodex) forgetDraft()
  }
  return (
    <form onSubmit={(event) => void submit(event)} className="flex min-h-0 flex-col">
      <DialogHeader>
        <DialogTitle>{agent ? 'New conversation' : 'New Codex conversation'}</DialogTitle>
        <DialogDescription>
          {agent ? 'Choose what runs this conversation.' : 'Run Codex in a folder on this computer.'}
        </DialogDescription>
      </DialogHeader>
      <DialogBody>
        {agent && (
          <Field label="Runtime">
            <Select
              block
              options={[
                { value: 'agent', label: `Agent default · ${localRuntimeNames[agent.runtime.kind]}` },
                { value: 'codex', label: 'Codex on this computer' },
              ]}
              value={isCodex ? 'codex' : 'agent'}
              disabled={pending}
              onValueChange={(next) => setIsCodex(next === 'codex')}
            />
          </Field>
        )}
        {isCodex && (
          <>
            <Field label="Codex connection">
              <Select
                block
                options={connections}
                value={appServer ?? 'managed'}
                disabled={pending}
                onValueChange={(next) => {
                  setAppServer(next === 'running' ? next : undefined)
                  setModel('')
                }}
              />
            </Field>
            <LocalRuntimeModelField
              key={appServer}
              runtime="codex"
              {...{ client, model, appServer }}
              disabled={pending}
              onModel={setModel}
            />
            <ProjectFolderField folder={folder} disabled={pending} onFolder={setFolder} onError={setFolderError} />
            <Field label="First message (optional)">
              <Textarea dir="auto" maxLength={longestDraft} value={draft} disabled={pending} onValueChange={setDraft} />
            </Field>
          </>
        )}
        <FailureText size="md">{problem}</FailureText>
      </DialogBody>
      <DialogFooter>
        <DialogClose
          render={
            <Button variant="ghost" disabled={pending}>
              Cancel
            </Button>
          }
        />
        <Button type="submit" variant="primary" busy={pending} disabled={!canCreate}>
          Create conversation
        </Button>
      </DialogFooter>
    </form>
  )
}
