import { useRef, useState } from 'react'
import { keepFocusInside } from '#ui/base/common/keep-focus.ts'
import { Button } from '#ui/base/kit/button.tsx'
import { Callout } from '#ui/base/kit/callout.tsx'
import { DialogBody, DialogHeader, DialogTitle } from '#ui/base/kit/dialog.tsx'
import { Sheet, SheetContent, SheetTrigger } from '#ui/base/kit/sheet.tsx'
import { Text } from '#ui/base/kit/text.tsx'
import { Decisions, FinalReplies, HeldMessages } from './message-lists.tsx'
import { isChanged } from './preferences.ts'
import { PreferencesForm } from './preferences-form.tsx'
import { type IncomingMessagesApi, useIncomingMessages } from './use-incoming-messages.ts'

export interface IncomingMessagesSheetProps {
  /** The requests of one thread, which the sheet keeps. */
  api: IncomingMessagesApi
  provider: string
  deviceName: string
  /** Told once the sheet has closed, of the messages that were dealt with in it. */
  onDecided?: (ids: readonly string[]) => void
}

/** Who may write to a thread on a person's computer, and what waits there for approval. */
export function IncomingMessagesSheet({ api, provider, deviceName, onDecided }: IncomingMessagesSheetProps) {
  const decided = useRef<string[]>([])
  const messages = useIncomingMessages(api, (id) => decided.current.push(id))
  const [isOpen, setIsOpen] = useState(false)
  const { policy, preferences, error, isBusy, isLocked, isUnconfirmed, isWriting } = messages

  return (
    <Sheet
      open={isOpen}
      onOpenChange={(open) => {
        if (isWriting) return
        setIsOpen(open)
        if (open) void messages.load()
        else messages.stopLoading()
      }}
      onOpenChangeComplete={(open) => {
        if (!open && decided.current.length > 0) onDecided?.(decided.current.splice(0))
      }}
    >
      <SheetTrigger
        render={
          <Button variant="outline" size="compact">
            Incoming messages
          </Button>
        }
      />
      <SheetContent backdrop="always">
        <DialogHeader>
          <DialogTitle>Incoming messages</DialogTitle>
        </DialogHeader>
        <DialogBody className="pt-1">
          <div ref={keepFocusInside} className="flex flex-col gap-4">
            <div className="flex items-start gap-3">
              <Text as="p" tone="muted" breakWords className="flex-1">
                Choose who can send to {provider === 'claude' ? 'Claude Code' : 'Codex'} on {deviceName} in this agent.
              </Text>
              <Button
                variant="outline"
                size="compact"
                disabled={isBusy}
                focusableWhenDisabled
                onClick={() => void messages.load()}
              >
                Refresh
              </Button>
            </div>
            {error && <Callout tone="danger" description={error} />}
            {isUnconfirmed && (
              <div className="flex flex-wrap gap-2">
                <Button variant="outline" size="compact" disabled={isBusy} onClick={() => void messages.checkReceipt()}>
                  Check receipt
                </Button>
                <Button
                  variant="outline"
                  size="compact"
                  disabled={isBusy}
                  onClick={() => void messages.retryDecision()}
                >
                  Retry same decision
                </Button>
              </div>
            )}
            {policy && preferences && (
              <>
                <PreferencesForm
                  policy={policy}
                  preferences={preferences}
                  disabled={isBusy || isLocked}
                  onChange={messages.setPreferences}
                  onSave={() => void messages.save()}
                />
                <HeldMessages
                  policy={policy}
                  isUnsaved={isChanged(policy, preferences)}
                  isBusy={isBusy}
                  disabled={isBusy || isLocked}
                  onDecide={(id, decision) => void messages.decide(id, decision)}
                  onLoadMore={() => void messages.loadMore()}
                />
                <FinalReplies replies={policy.final_replies} />
                <Decisions decisions={policy.recent_decisions} />
              </>
            )}
            {!policy && !isBusy && !error && (
              <Text as="p" tone="muted">
                Open this panel to read delivery preferences.
              </Text>
            )}
            <p role="status" className="min-h-5 text-ui-compact text-fg-muted">
              {isBusy && 'Checking incoming messages…'}
            </p>
          </div>
        </DialogBody>
      </SheetContent>
    </Sheet>
  )
}
