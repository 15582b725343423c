import { useEffect, useState, useSyncExternalStore } from 'react'
import { errorText } from '#shared/api-error.ts'
import { createRecordControl } from '#ui/base/common/record-control.ts'
import type { ApiClient } from '#ui/state/api/api-client.ts'
import type { ThreadDeliveryPolicy } from '#ui/state/api/device-records.ts'
import { changeBody, type DeliveryPreferences, preferencesOf } from './preferences.ts'

export type IncomingMessagesApi = Pick<
  ReturnType<ApiClient['localThread']>,
  'deliveryPolicy' | 'updateDeliveryPolicy' | 'decideDelivery' | 'deliveryReceipt'
>

/** Sent again word by word until it is known what became of it. */
interface DeliveryDecision {
  readonly id: string
  readonly body: { readonly decision: 'approve' | 'dismiss'; readonly expected_version: number }
}

async function orSay<T>(work: Promise<T>, failure: string, advice = ''): Promise<T> {
  try {
    return await work
  } catch (error) {
    throw new Error(errorText(error, failure) + advice)
  }
}

/** Who may write to a thread, and what waits there. `onDecided` learns of each message that was dealt with. */
export function useIncomingMessages(api: IncomingMessagesApi, onDecided: (id: string) => void) {
  const [control] = useState(() =>
    createRecordControl((signal) => api.deliveryPolicy({ signal }), 'Incoming messages are unavailable.', {
      readsAgain: false,
    }),
  )
  useEffect(() => control.close, [control])
  const { data: policy, loading, pending, error } = useSyncExternalStore(control.subscribe, control.getSnapshot)
  const [preferences, setPreferences] = useState<DeliveryPreferences | null>(null)
  const [decision, setDecision] = useState<DeliveryDecision | null>(null)
  const [recovery, setRecovery] = useState<string | null>(null)

  const takePreferences = () => {
    const { data } = control.getSnapshot()
    setPreferences(data && preferencesOf(data))
  }

  async function load(): Promise<void> {
    setRecovery(null)
    if (await control.load()) takePreferences()
  }

  async function loadMore(): Promise<void> {
    let isAnew = false
    const isLoaded = await control.load(async (signal, shown) => {
      const next = await api.deliveryPolicy({ cursor: shown?.next_cursor, signal })
      if (shown?.version === next.version) return { ...next, held: [...shown.held, ...next.held] }
      isAnew = true
      return api.deliveryPolicy({ signal })
    })
    if (isLoaded && isAnew) takePreferences()
  }

  async function write(change: (current: ThreadDeliveryPolicy) => Promise<ThreadDeliveryPolicy>): Promise<boolean> {
    setRecovery(null)
    const isDone = await control.save(change)
    if (isDone) takePreferences()
    return isDone
  }

  async function save(): Promise<void> {
    if (!preferences || decision) return
    await write((current) =>
      orSay(
        api.updateDeliveryPolicy({ body: changeBody(current, preferences) }),
        'The change is unconfirmed.',
        ' Refresh to check current preferences before another change.',
      ),
    )
  }

  async function send(made: DeliveryDecision): Promise<void> {
    if (pending) return
    setDecision(made)
    const isDone = await write(() =>
      orSay(
        api
          .decideDelivery({ deliveryId: made.id, body: made.body })
          .then((answer) => answer.policy ?? api.deliveryPolicy()),
        'The decision is unconfirmed.',
        ' Check its receipt or retry the same decision.',
      ),
    )
    if (!isDone) return
    setDecision(null)
    onDecided(made.id)
  }

  async function checkReceipt(): Promise<void> {
    if (!decision) return
    const { id, body } = decision
    await write(async () => {
      const receipt = await orSay(
        api.deliveryReceipt({ deliveryId: id, expectedVersion: body.expected_version }),
        'The receipt is unavailable.',
      )
      setRecovery(receipt.recovery_message)
      if (!receipt.decision_pending) setDecision(null)
      if (receipt.policy.recent_decisions.some((made) => made.id === id)) onDecided(id)
      return receipt.policy
    })
  }

  return {
    policy,
    preferences,
    setPreferences,
    /** Nobody knows yet what became of the last decision. */
    isUnconfirmed: decision !== null && !pending,
    isLocked: decision !== null,
    isBusy: loading || pending,
    isWriting: pending,
    error: error ?? recovery,
    load,
    loadMore,
    stopLoading: control.close,
    save,
    decide: (id: string, choice: DeliveryDecision['body']['decision']) =>
      policy && send({ id, body: { decision: choice, expected_version: policy.version } }),
    retryDecision: () => decision && send(decision),
    checkReceipt,
  }
}
