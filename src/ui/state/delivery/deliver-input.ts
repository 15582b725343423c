import { isNetworkFailure } from '#bridge/wire.ts'
import { apiErrorCode, BrannekDeliveryStopped, isApiStatus, isConflict, TavApiError } from '#shared/api-error.ts'
import { isObject } from '#shared/checks.ts'
import { type Clock, systemClock } from '#shared/clock.ts'
import { createPauses, type Pauses } from './pauses.ts'
import { sendInput } from './pending-input.ts'
import { readReceipt } from './receipt.ts'
import { isFinalRefusal, isSendRefused } from './refusal.ts'
import { type DeliveryApi, type DeliveryReceipt, isRunReceipt, type PendingInput, type RunReceipt } from './types.ts'

export interface DeliveryOptions {
  readonly signal?: AbortSignal
  /** Called before each wait: with the receipt of an input that the service holds, else with nothing. */
  readonly onWaiting?: (receipt?: RunReceipt) => void
  /** The signal does not keep the first send from going out or cut it off, and its final receipt still counts. */
  readonly finishAdmission?: boolean
  /** The input may have been sent before: ask first. */
  readonly recover?: boolean
  /** Calls the listener when the input may have arrived: then the next question does not wait. */
  readonly onNews?: ((listener: () => void) => () => void) | undefined
  readonly runtime?: Clock
}

const deliveryStatusOf = (answer: unknown): unknown => (isObject(answer) ? answer.delivery_status : undefined)

function stoppedDelivery(error: unknown): BrannekDeliveryStopped | null {
  if (!isConflict(error)) return null
  const code = apiErrorCode(error)
  return deliveryStatusOf(error.body) === 'rejected' || code === 'input_key_conflict'
    ? new BrannekDeliveryStopped(error.message, code)
    : null
}

/**
 * After an earlier attempt, a refusal does not prove that the input was not taken, so it loses its type. The exceptions
 * answer this very input: the service will not take it, or its outcome cannot be known.
 */
function retryFailure(error: unknown, isSend: boolean): unknown {
  const isAboutInput = apiErrorCode(error) === 'control_delivery_unknown' || (isSend && isSendRefused(error))
  return error instanceof TavApiError && !isAboutInput ? new Error(error.message, { cause: error }) : error
}

/** Sends an input and follows it until the service says what became of it. The key keeps it from arriving twice. */
export async function deliverInput(
  api: DeliveryApi,
  input: PendingInput,
  options: DeliveryOptions = {},
): Promise<DeliveryReceipt> {
  const { runtime = systemClock, signal, onNews } = options
  const pauses = createPauses(runtime, { signal, onNews, onLineBack: api.onLineBack })
  try {
    return await followInput(api, input, pauses, options)
  } finally {
    pauses.stop()
  }
}

async function followInput(
  api: DeliveryApi,
  input: PendingInput,
  pauses: Pauses,
  { signal, onWaiting, finishAdmission = false, recover = false }: DeliveryOptions,
): Promise<DeliveryReceipt> {
  const canCheck = api.delivery !== undefined
  let isCheck = recover && canCheck
  let hasWaited = recover
  let runId: string | null = null

  const attempt = (): Promise<unknown> =>
    isCheck
      ? api.delivery!({
          organizationId: input.organizationId,
          agentId: input.agentId,
          conversationId: input.conversationId,
          key: input.key,
          requesterMembershipId: input.requesterMembershipId,
          requesterUserId: input.requesterUserId,
          signal,
        })
      : sendInput(api, input, {
          durable: true,
          ...(!finishAdmission && signal && { signal }),
          ...(input.requesterUserId && { requesterUserId: input.requesterUserId }),
        })

  for (;;) {
    // Whoever leaves right after sending has sent it.
    if (hasWaited || !finishAdmission) signal?.throwIfAborted()
    pauses.asks()
    let waiting: RunReceipt | undefined
    let isCutOff = false
    try {
      const answer = await attempt()
      const isFinal = !['waiting', 'rejected'].includes(deliveryStatusOf(answer) as string)
      if (!(finishAdmission && !isCheck && isFinal)) signal?.throwIfAborted()
      const receipt = readReceipt(answer, input, runId)
      if (!isRunReceipt(receipt) || receipt.delivery_status !== 'waiting') return receipt
      if (!canCheck) throw new Error('Message delivery cannot be checked by this client.')
      waiting = receipt
      runId = receipt.run_id
      isCheck = true
    } catch (error) {
      signal?.throwIfAborted()
      // What cannot be asked for is sent again: its key keeps it from arriving twice, and the answer is certain.
      if (isCheck && (isApiStatus(error, 404) || isFinalRefusal(error))) {
        isCheck = false
        pauses.beginAnew()
      } else if (canCheck && (isNetworkFailure(error) || (error instanceof TavApiError && error.status >= 500))) {
        isCheck = true
        isCutOff = isNetworkFailure(error)
      } else throw stoppedDelivery(error) ?? (hasWaited ? retryFailure(error, !isCheck) : error)
    }
    hasWaited = true
    onWaiting?.(waiting)
    await pauses.wait(isCutOff)
  }
}
