import { type FormEvent, useId, useState } from 'react'
import { errorText, isApiStatus, isRefusal } from '#shared/api-error.ts'
import { isBlank } from '#shared/checks.ts'
import { useAction } from '#ui/base/common/use-action.ts'
import { Button } from '#ui/base/kit/button.tsx'
import { Callout } from '#ui/base/kit/callout.tsx'
import { Field } from '#ui/base/kit/field.tsx'
import { Select } from '#ui/base/kit/select.tsx'
import { Text } from '#ui/base/kit/text.tsx'
import { Textarea } from '#ui/base/kit/textarea.tsx'
import type { RelayTarget } from '#ui/state/api/relay-page.ts'
import type { WorkspaceCache } from '#ui/state/cache/types.ts'
import { usePanelHost } from '../../panel/panel-host.ts'
import { usePanelAgent } from '../../panel/use-panel-agent.ts'
import { lastingStorage } from '../lasting-storage.ts'
import {
  emptyMessage,
  maxMessageLength,
  type MessageDraftStore,
  type MessageOwner,
  type MessageRecord,
  relayMessageDraftStore,
  type SentMessage,
} from './message-draft.ts'
import { runRelayOperation } from './run-operation.ts'

const unconfirmed = 'Delivery is unconfirmed. Check delivery before sending again.'
const notRestored = 'Your saved message could not be restored. Keep it for recovery before sending again.'
const notSaved = 'Your draft could not be saved. Try again before closing this view.'

export interface RelayMessageFormProps {
  owner: MessageOwner
  target: RelayTarget
  title: string
  /** The message may interrupt the task that is under way. */
  canSteer?: boolean
  onClose?: () => void
  onSent: () => void
}

const failureText = (error: unknown) => (isRefusal(error) ? error.message : unconfirmed)

interface Restored {
  readonly store: MessageDraftStore
  readonly record: MessageRecord
  readonly kept: readonly SentMessage[]
}

function restore(data: WorkspaceCache, owner: MessageOwner, target: RelayTarget): Restored | null {
  try {
    const store = relayMessageDraftStore(lastingStorage(data), owner, target)
    return { store, record: store.read(), kept: store.kept() }
  } catch {
    return null
  }
}

/** Sends a message into the relay as the person. Its user gives it the target as `key`. */
export function RelayMessageForm(props: RelayMessageFormProps) {
  const { owner, target, onClose } = props
  const { data } = usePanelHost()
  const [restored, setRestored] = useState(() => restore(data, owner, target))
  if (restored) return <RestoredForm {...props} {...restored} />
  return (
    <Callout tone="danger" description={notRestored}>
      <div className="flex gap-2 pt-1.5">
        <Button variant="outline" size="compact" onClick={() => setRestored(restore(data, owner, target))}>
          Restore saved message
        </Button>
        {onClose && (
          <Button variant="ghost" size="compact" onClick={onClose}>
            Close
          </Button>
        )}
      </div>
    </Callout>
  )
}

function RestoredForm({
  owner,
  title,
  canSteer = false,
  onClose,
  onSent,
  store,
  record: firstRecord,
  kept: firstKept,
}: RelayMessageFormProps & Restored) {
  const { api } = usePanelAgent()
  const [record, setRecord] = useState(firstRecord)
  const [kept, setKept] = useState(firstKept)
  const [notice, setNotice] = useState<string | null>(null)
  const { pending, run } = useAction()
  const deliveryId = useId()
  const { text, mode, intent } = record
  const isLocked = pending || intent !== null
  const canSend = !isBlank(text) && (intent !== null || mode !== 'steer' || canSteer)

  function edit(change: Pick<MessageRecord, 'text' | 'mode'>) {
    if (isLocked) return
    const next: MessageRecord = {
      text: change.text,
      ...(change.mode && { mode: change.mode }),
      intent: null,
      receipt: null,
    }
    setRecord(next)
    setNotice(null)
    try {
      store.save(next)
    } catch {
      setNotice(notSaved)
    }
  }

  async function submit(event: FormEvent) {
    event.preventDefault()
    if (pending || !canSend) return
    setNotice(null)
    await run(async (signal) => {
      let sent: SentMessage
      try {
        sent = intent ? (record as SentMessage) : store.prepare(text, crypto.randomUUID(), mode)
        // Nothing is sent that cannot be kept.
        store.save(sent)
      } catch (error) {
        return setNotice(errorText(error, 'Message could not be sent.'))
      }
      // The form goes on with the stored record, so that another try repeats the same request.
      const save = (next: SentMessage) => {
        store.save(next)
        setRecord(next)
      }
      try {
        const { receipt } = await runRelayOperation(sent, api.relay.message(owner), save, signal)
        if (receipt?.state !== 'completed') return setNotice(unconfirmed)
        store.clear()
        setRecord(emptyMessage)
        setNotice('Message sent')
        onSent()
      } catch (error) {
        if (signal.aborted) return
        setNotice(failureText(error))
        // An earlier try may have arrived, unless the message would be refused the same way every time.
        if (!isRefusal(error) || (intent && !isApiStatus(error, 422))) return
        const refused: MessageRecord = { text, ...(mode && { mode }), intent: null, receipt: null }
        store.save(refused)
        setRecord(refused)
      }
    }, 'Message could not be sent.')
  }

  function putAside() {
    try {
      store.keep()
      setRecord(emptyMessage)
      setKept(store.kept())
      setNotice(null)
    } catch (error) {
      setNotice(errorText(error, notSaved))
    }
  }

  const check = (message: SentMessage) =>
    void run(async (signal) => {
      setNotice(null)
      try {
        const { receipt } = await runRelayOperation(message, api.relay.message(owner), store.updateKept, signal)
        if (receipt?.state !== 'completed') setNotice(unconfirmed)
        setKept(store.kept())
      } catch (error) {
        if (!signal.aborted) setNotice(failureText(error))
      }
    }, unconfirmed)

  return (
    <form onSubmit={(event) => void submit(event)} className="flex flex-col gap-3 rounded-lg border border-line p-3">
      <Field label={`Message ${title}`}>
        <Textarea
          // It opened at the person's wish, and not with the place.
          autoFocus={onClose !== undefined}
          dir="auto"
          maxLength={maxMessageLength}
          value={text}
          readOnly={isLocked}
          onValueChange={(next) => edit({ text: next, ...(mode && { mode }) })}
        />
      </Field>
      {(canSteer || mode === 'steer') && (
        <div className="flex items-center gap-3">
          <label htmlFor={deliveryId} className="flex-1 text-ui-md">
            Delivery
          </label>
          <Select
            id={deliveryId}
            size="sm"
            value={mode ?? 'wait'}
            disabled={isLocked}
            options={[
              { value: 'wait', label: 'Wait until idle' },
              { value: 'steer', label: 'Priority input', disabled: !canSteer },
            ]}
            onValueChange={(next) => edit({ text, ...(next === 'steer' && { mode: 'steer' as const }) })}
          />
        </div>
      )}
      <Text as="p" size="sm" tone="muted">
        {mode === 'steer'
          ? 'Priority input may interrupt the active task. Sends as you, using your Control access.'
          : 'Sends as you, using your Control access. Agents may need to be running to respond.'}
      </Text>
      {notice && (
        <Text as="p" role="status" size="sm" tone={notice === 'Message sent' ? 'success' : 'danger'} breakWords>
          {notice}
        </Text>
      )}
      <div className="flex flex-wrap justify-end gap-2">
        {intent && !pending && (
          <Button variant="ghost" size="compact" onClick={putAside}>
            Put aside and write another
          </Button>
        )}
        {onClose && (
          <Button variant="ghost" size="compact" onClick={onClose}>
            Close
          </Button>
        )}
        <Button type="submit" variant="primary" size="compact" busy={pending} disabled={!canSend}>
          {pending ? 'Sending…' : intent ? 'Check delivery' : mode === 'steer' ? 'Send priority input' : 'Send message'}
        </Button>
      </div>
      {kept.length > 0 && (
        <section aria-label="Messages put aside" className="flex flex-col gap-1 border-t border-line pt-3">
          <Text as="p" size="sm" tone="muted">
            An earlier message may still arrive. Checking keeps its original identity.
          </Text>
          {kept.map((message) => (
            <div key={message.intent.key} className="flex items-center gap-3">
              <Text truncate title={message.text} className="flex-1">
                {message.text}
              </Text>
              <Button variant="ghost" size="compact" disabled={pending} onClick={() => check(message)}>
                Check delivery
              </Button>
            </div>
          ))}
        </section>
      )}
    </form>
  )
}
