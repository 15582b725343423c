import { useState } from 'react'
import { flushSync } from 'react-dom'
import type { NativeConversation } from '#shared/local-agents/records.ts'
import { homeShortPath } from '#ui/base/common/home-path.ts'
import { useAction } from '#ui/base/common/use-action.ts'
import { Button } from '#ui/base/kit/button.tsx'
import {
  Dialog,
  DialogBody,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
  DialogTrigger,
} from '#ui/base/kit/dialog.tsx'
import { Field } from '#ui/base/kit/field.tsx'
import { Select } from '#ui/base/kit/select.tsx'
import { FailureText, Text } from '#ui/base/kit/text.tsx'

export type NativeConversationUse = 'importNative' | 'adoptNative'

export interface NativeConversationsDialogProps {
  discover: () => Promise<readonly NativeConversation[]>
  /** Copies a conversation or goes on with it, and shows what came of it. */
  open: (use: NativeConversationUse, nativeId: string) => Promise<unknown>
  /** The person goes on in the conversation. */
  onOpened: () => void
}

/** Finds what the person began in the runtime's own program. */
export function NativeConversationsDialog({ discover, open, onOpened }: NativeConversationsDialogProps) {
  const [isOpen, setIsOpen] = useState(false)
  const [found, setFound] = useState<readonly NativeConversation[]>([])
  const [chosen, setChosen] = useState<string | null>(null)
  const [use, setUse] = useState<NativeConversationUse | null>(null)
  const reading = useAction()
  const action = useAction()
  const error = action.error ?? reading.error

  function read() {
    setFound([])
    setChosen(null)
    action.clearError()
    reading.stop()
    void reading.run(async (signal) => {
      const conversations = await discover()
      if (!signal.aborted) setFound(conversations)
    }, 'Could not find native conversations.')
  }

  function show(next: boolean) {
    if (action.pending) return
    setIsOpen(next)
    if (next) read()
  }

  async function openAs(next: NativeConversationUse) {
    if (chosen === null) return
    setUse(next)
    reading.clearError()
    if (!(await action.run(() => open(next, chosen), 'Could not open the conversation.'))) return
    // The dialog gives the focus back first.
    flushSync(() => setIsOpen(false))
    onOpened()
  }

  const isBusy = (one: NativeConversationUse) => action.pending && use === one
  return (
    <Dialog open={isOpen} onOpenChange={show}>
      <DialogTrigger
        render={
          <Button variant="ghost" size="compact" className="self-start">
            Native conversations
          </Button>
        }
      />
      <DialogContent size="sm" showClose={!action.pending} data-local-agent-surface data-sensitive>
        <DialogHeader>
          <DialogTitle>Open a native conversation</DialogTitle>
          <DialogDescription>
            Close the conversation in its native app first. Open it here to continue the same conversation, or copy its
            history into a new one.
          </DialogDescription>
        </DialogHeader>
        <DialogBody>
          {reading.pending && (
            <Text as="p" role="status" tone="muted">
              Finding conversations…
            </Text>
          )}
          {found.length === 0 && !reading.pending && !error && (
            <Text as="p" tone="muted">
              No conversations available.
            </Text>
          )}
          {found.length > 0 && (
            <Field label="Native conversation">
              <Select
                block
                placeholder="Choose a conversation"
                options={found.map(({ id, name, folder }) => ({
                  value: id,
                  label: name,
                  description: homeShortPath(folder),
                }))}
                value={chosen}
                disabled={action.pending}
                onValueChange={setChosen}
              />
            </Field>
          )}
          <FailureText size="md">{error}</FailureText>
        </DialogBody>
        {found.length > 0 && (
          <DialogFooter>
            <Button
              variant="ghost"
              busy={isBusy('importNative')}
              disabled={chosen === null || action.pending}
              onClick={() => void openAs('importNative')}
            >
              Copy history
            </Button>
            <Button
              variant="primary"
              busy={isBusy('adoptNative')}
              disabled={chosen === null || action.pending}
              onClick={() => void openAs('adoptNative')}
            >
              Open conversation
            </Button>
          </DialogFooter>
        )}
      </DialogContent>
    </Dialog>
  )
}
