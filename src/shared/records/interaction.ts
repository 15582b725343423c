import { isObject, type JsonObject } from '../checks.ts'
import { idText, integerBetween, rebuiltBy, z } from '../schema.ts'
import { type InteractionKind, interactionKinds, interactionSizeCaps } from './interaction-kinds.ts'
import { type InteractionPayloads, type InteractionRequest, normalizeRequest } from './interaction-payload.ts'
import { type InteractionResponse, normalizeResponse } from './interaction-response.ts'
import { fitsJsonSize, fitsJsonSizeWithoutIcon } from './json-size.ts'

const capabilities = z.object({
  can_respond: z.boolean(),
  can_cancel: z.boolean(),
  can_connect: z.boolean().optional(),
  can_always_allow: z.boolean().optional(),
})
type Capabilities = z.infer<typeof capabilities>

const received = z.object({
  id: idText(),
  conversation_id: idText(519),
  schema_version: z.literal(1),
  kind: z.enum(interactionKinds),
  revision: integerBetween(1, Number.MAX_SAFE_INTEGER),
  status: z.enum(['awaiting_input', 'processing', 'completed', 'failed', 'cancelled', 'expired']),
  payload: z.custom<JsonObject>(isObject),
  expires_at: z.string(),
  capabilities,
  response: z.custom<JsonObject>(isObject).nullable(),
  delivery: z.object({
    status: z.enum(['none', 'pending', 'accepted', 'uncertain', 'blocked']),
    run_id: z.string().optional(),
    reason: z.string().optional(),
  }),
})

type InteractionState = Omit<z.infer<typeof received>, 'kind' | 'payload' | 'response'>

/** What an agent asks of the user, and how far the matter has come. */
export type Interaction = {
  [Kind in InteractionKind]: InteractionState & {
    kind: Kind
    payload: InteractionPayloads[Kind]
    response: InteractionResponse<Kind> | null
  }
}[InteractionKind]

function fitsCapabilities(request: InteractionRequest, { can_respond, can_connect, can_always_allow }: Capabilities) {
  const canBeConnected = request.kind === 'connection_connect' || request.kind === 'slack_connect'
  if ((can_connect !== undefined) !== canBeConnected) return false
  if (can_always_allow !== undefined && request.kind !== 'changes') return false
  if (request.kind !== 'connection_connect') return true
  const { connection, provider, setup } = request.payload
  return connection ? connection.toolkit === provider.toolkit : !can_respond && setup.phase !== 'connected'
}

export function parseInteraction(value: unknown): Interaction | null {
  const record = rebuiltBy(received, value)
  if (!record) return null
  const cap = interactionSizeCaps[record.kind]
  if (!fitsJsonSize(value as JsonObject, cap.record) || !fitsJsonSizeWithoutIcon(record.payload, cap.payload))
    return null
  const request = normalizeRequest(record.kind, record.payload)
  if (!request || !fitsCapabilities(request, record.capabilities)) return null
  const response = record.response && normalizeResponse(request, record.response)
  if (record.response && !response) return null
  return { ...record, ...request, response } as Interaction
}

/** The current request that the service sends along when it refuses an outdated answer. */
export function interactionFromEnvelope(body: unknown): Interaction | null {
  return isObject(body) ? parseInteraction(body.interaction) : null
}
