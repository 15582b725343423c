import type { HostedCodexScope } from '#bridge/local-agents.ts'
import { isIdText, isObject, isSafeCount } from '#shared/checks.ts'
import { readLocalConversation } from '#shared/local-agents/records.ts'
import { filledText, present, readWhen, recordOf } from '#shared/readers.ts'
import type { OwnDevice } from '../../neighbours.ts'
import type { HostedCodexBinding } from './hosts.ts'

interface Call {
  readonly method: string
  readonly input?: unknown
}

const readScope = recordOf<HostedCodexScope>({ organizationId: filledText, generation: readWhen(isSafeCount) }, {})
const readCall = recordOf<Call>({ method: filledText }, { input: present })

export function checkScope(given: unknown): HostedCodexScope {
  const scope = readScope(given)
  if (!scope) throw new Error('The signed-in Orlet workspace changed')
  return scope
}

interface Request {
  readonly binding: HostedCodexBinding
  readonly orletId: unknown
  readonly call: unknown
  /** This computer, as far as it belongs to the scope. */
  readonly device: () => OwnDevice | null
}

/** Brings a page's request to the host, together with what only this computer can say about the Relay link. */
export async function requestHostedCodex({ binding, orletId, call: given, device }: Request): Promise<unknown> {
  const call = readCall(given)
  if (!isIdText(orletId) || !call) throw new Error('Unknown request to Codex on this computer')
  if (call.method === 'threads' && !(await binding.hasConversations())) return []

  return binding.withClient(async (host) => {
    if (call.method !== 'submit' && call.method !== 'link') return host.request('hostedCodex', { orletId, call })

    const { threadId, sourceId } = isObject(call.input) ? call.input : {}
    const asked = { method: 'thread', input: { threadId } }
    const thread = readLocalConversation(await host.request('hostedCodex', { orletId, call: asked }))
    binding.assertCurrent()
    const source = call.method === 'link' ? sourceId : thread?.relaySourceId
    const relay =
      thread?.nativeId !== undefined && isIdText(source)
        ? await device()
            ?.codexRelay(thread.nativeId, source)
            .catch(() => null)
        : null
    binding.assertCurrent()
    if (call.method === 'link' && !relay) {
      throw new Error('Could not confirm Relay on this computer. Check the connection again.')
    }
    return host.request('hostedCodex', { orletId, call, ...(relay && { relay }) })
  })
}
