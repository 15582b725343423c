import { errorText, isRefusal, type TavApiError } from '#shared/api-error.ts'
import { formFieldErrors } from '#shared/records/form-answer.ts'
import { interactionFromEnvelope } from '#shared/records/interaction.ts'
import { parseWebAddress } from '#shared/web-address.ts'
import { standingOf } from '../standing.ts'
import { buildAnswer } from './answer.ts'
import type { RequestLoading } from './loading.ts'
import type { RequestsApi } from './requests-api.ts'
import { answerOf, type RequestState } from './state.ts'
import type { Decision, InteractionEntry, SavedInteractionOperation } from './types.ts'

const unfitAnswer = 'The request has changed, and your answer no longer fits it. Choose again.'
const unsentAnswer = 'Nothing was sent, because your answer could not be kept on this computer first. Try again.'
const unshownResult = 'Your answer was saved, but what came of it cannot be shown.'

export interface RequestAnswering {
  decide(requestId: string, decision: Decision): Promise<void>
  retry(requestId: string): Promise<void>
  connect(requestId: string): Promise<string | null>
}

export function createRequestAnswering(
  state: RequestState,
  api: RequestsApi,
  loading: RequestLoading,
  options: { readonly connectHost: string; readonly randomKey: () => string },
): RequestAnswering {
  /** A message about what the person did stays until they do something about it. */
  const tell = (id: string, error: string | null, more: Partial<InteractionEntry> = {}) => {
    state.factsOf(id).keepsError = error !== null
    state.patch(id, { error, ...more })
  }

  /** While it runs, no read of this request counts. */
  async function change(id: string, members: Partial<InteractionEntry>, action: () => Promise<void>): Promise<void> {
    if (state.busy.has(id)) return
    state.busy.add(id)
    state.factsOf(id).sequence = state.nextSequence()
    tell(id, null, { pending: true, uncertain: false, fieldErrors: null, ...members })
    try {
      await action()
    } finally {
      state.busy.delete(id)
      const uncertain = state.savedOperation(id) !== undefined
      state.patch(id, { pending: false, uncertain })
      if (state.entryOf(id).isStale) void loading.load([id])
      else loading.schedule()
    }
  }

  const refused = (id: string, error: TavApiError) => {
    if (!state.dropOperation(id)) return tell(id, 'Could not save response receipt.')
    const message = errorText(error, 'The service did not take your answer.')
    const fieldErrors = error.status === 422 ? formFieldErrors(error.body) : null
    if (fieldErrors) return tell(id, null, { fieldErrors })
    const current = error.status === 409 ? interactionFromEnvelope(error.body) : null
    const isOwn = current?.id === id && current.conversation_id === state.conversationId
    if (isOwn) state.apply(id, (error.body as { interaction: unknown }).interaction, state.nextSequence())
    tell(id, message, isOwn ? {} : { isStale: true })
  }

  const perform = (id: string, operation: SavedInteractionOperation) =>
    change(id, { answer: answerOf(operation) }, async () => {
      try {
        state.keepOperation(id, operation)
      } catch {
        return tell(id, unsentAnswer)
      }
      let raw: unknown
      try {
        raw = await api.send(id, operation)
      } catch (error) {
        if (isRefusal(error)) refused(id, error)
        return
      }
      if (!state.dropOperation(id)) return tell(id, 'Could not save response receipt.')
      try {
        state.apply(id, raw, state.nextSequence())
      } catch {
        tell(id, unshownResult, { isStale: true })
      }
    })

  return {
    async decide(id, decision) {
      const entry = state.entryOf(id)
      const { mayRespond, mayCancel } = standingOf(entry)
      if (!entry.interaction || !state.tracked.has(id)) return
      const change = { conversation_id: state.conversationId, expected_revision: entry.interaction.revision }
      const key = options.randomKey()
      if (decision.operation === 'cancel') {
        if (mayCancel) await perform(id, { operation: 'cancel', key, body: change })
        return
      }
      if (!mayRespond) return
      const answer = buildAnswer(entry.interaction, decision)
      if (answer) await perform(id, { operation: 'respond', key, body: { ...change, answer } })
      else tell(id, unfitAnswer)
    },

    async retry(id) {
      const operation = state.savedOperation(id)
      if (operation && state.tracked.has(id)) await perform(id, operation)
      else await loading.load([id])
    },

    async connect(id) {
      const { interaction } = state.entryOf(id)
      if (!interaction || !state.tracked.has(id) || !standingOf(state.entryOf(id)).mayConnect) return null
      let address: string | null = null
      await change(id, {}, async () => {
        try {
          const answer = await api.connect(id, interaction.revision)
          state.apply(id, answer.interaction, state.nextSequence())
          const next = state.entryOf(id).interaction
          const isConnected = next?.kind === 'connection_connect' && next.payload.setup.phase === 'connected'
          if (answer.redirect_url !== null || !isConnected)
            address = checkConnectAddress(answer.redirect_url, options.connectHost)
        } catch {
          tell(id, 'Authorization was not confirmed. Refresh status before retrying.', { isStale: true })
        }
      })
      return address
    },
  }
}

/** Only the platform that keeps the accounts may ask people to sign in to them. */
function checkConnectAddress(text: string | null, host: string): string {
  const url = text === null ? null : parseWebAddress(text)
  if (url?.protocol !== 'https:' || url.host !== host || url.hash) throw new Error('Unexpected authorization address')
  return url.href
}
