import { useEffect, useState } from 'react'
import type { LocalConversationRecord } from '#shared/local-agents/records.ts'
import { OperationReceiptCard } from '#ui/agent/relay/local-thread/operation-receipt-card.tsx'
import { useAction } from '#ui/base/common/use-action.ts'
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
import { Text } from '#ui/base/kit/text.tsx'
import { type RelayPlace, useThreadAdoption } from './use-thread-adoption.ts'

export interface HostedCodexRelayLinkProps extends RelayPlace {
  orletName: string
  thread: LocalConversationRecord
  /** A turn is active. */
  active: boolean
  onLink: (thread: LocalConversationRecord) => void
}

/** Has the cloud agent take part in a Codex conversation of this computer. */
export function HostedCodexRelayLink({ orletName, thread, active, onLink, ...place }: HostedCodexRelayLinkProps) {
  const { client } = place
  const { id: threadId, nativeId, relaySourceId } = thread
  const [isOpen, setIsOpen] = useState(false)
  const connecting = useAction()
  const { adoption, state, error } = useThreadAdoption(place, thread, (linked) => {
    setIsOpen(false)
    onLink(linked)
  })
  const { pending, busy } = state
  const isLinked = relaySourceId !== undefined

  useEffect(() => {
    if (!adoption) return
    // The answer that said so was lost.
    if (isLinked) adoption.settle()
    // A request that never came to the disk would hold the conversation for good.
    else if (!adoption.getSnapshot().pending) void client.request('endRelay', { threadId }).catch(() => undefined)
  }, [adoption, client, threadId, isLinked])

  if (isLinked) {
    return (
      <Text size="sm" tone="muted" truncate>
        Linked to {orletName} through Relay
      </Text>
    )
  }

  const connect = () =>
    connecting.run(async () => {
      if (!adoption || !nativeId) return
      const deviceId = await client.relayDevice()
      if (deviceId === null) throw new Error('Connect this computer to your organization to enable Relay.')
      await client.request('prepareRelay', { threadId })
      // Whatever comes of it stands in its own state.
      void adoption.start({ device_id: deviceId, provider: 'codex', thread_id: nativeId })
    }, 'Could not connect Relay.')

  function dismiss() {
    connecting.clearError()
    if (adoption?.dismiss()) void client.request('endRelay', { threadId }).catch(() => undefined)
  }

  return (
    <>
      <Button
        variant="outline"
        size="compact"
        disabled={!nativeId || active}
        focusableWhenDisabled
        title={nativeId ? undefined : 'Send a message first'}
        onClick={() => setIsOpen(true)}
      >
        {pending ? 'Check Relay connection' : 'Connect to Orlet'}
      </Button>
      <Dialog open={isOpen} onOpenChange={setIsOpen}>
        <DialogContent size="sm" data-local-agent-surface data-sensitive>
          <DialogHeader>
            <DialogTitle>Connect to {orletName}</DialogTitle>
            <DialogDescription>
              {orletName} can read and send messages in this Codex conversation through Relay.
            </DialogDescription>
          </DialogHeader>
          <DialogBody className="empty:hidden">
            <OperationReceiptCard
              plain
              receipt={state.receipt}
              error={connecting.error ?? state.error ?? error}
              busy={connecting.pending || busy}
              unresolved={pending}
              canDismiss={state.canDismiss}
              onCheck={() => void adoption?.check()}
              onDismiss={dismiss}
            />
          </DialogBody>
          <DialogFooter>
            <DialogClose render={<Button variant="ghost">Close</Button>} />
            {!pending && (
              <Button
                variant="primary"
                busy={connecting.pending}
                disabled={!adoption || active || !nativeId}
                onClick={() => void connect()}
              >
                Connect
              </Button>
            )}
          </DialogFooter>
        </DialogContent>
      </Dialog>
    </>
  )
}
