import type { LocalHostAnswer, LocalHostInput } from '#shared/local-agents/methods.ts'
import type { JsonObject } from '#shared/checks.ts'
import { filledText, object, present, recordOf } from '#shared/readers.ts'
import { withCodex } from '../codex/program.ts'
import type { Host } from '../host.ts'
import { Refusal, required } from '../refusal.ts'
import type { StoredConversation } from '../storage/conversations.ts'
import { unknownConversation } from './conversation-rules.ts'
import type { ConversationMethod } from './conversations.ts'
import { type MethodHandlers, taking } from './method.ts'

type HostedCall = (conversation: StoredConversation, input: JsonObject, relay: unknown) => unknown

const readRequest = recordOf<LocalHostInput<'hostedCodex'>>(
  {
    orletId: filledText,
    call: recordOf<{ method: string; input?: unknown }>({ method: filledText }, { input: present }),
  },
  { relay: present },
)
const readLink = recordOf<{ readonly nativeId: string; readonly sourceId: string }>(
  { nativeId: filledText, sourceId: filledText },
  {},
)
/** What the device service has said of the link. */
const readRelay = recordOf<{ readonly saved: { readonly socket: string } }>(
  { saved: recordOf<{ readonly socket: string }>({ socket: filledText }, {}) },
  {},
)

const notUnderstood = 'The Local agents do not understand this request'
const isBeingLinked = 'This conversation is being connected through Relay. Finish that first.'

/** Codex conversations of cloud agents. One agent never reaches those of another. */
export function createHostedCodexMethod(
  host: Host,
  methods: Pick<MethodHandlers, ConversationMethod>,
): MethodHandlers['hostedCodex'] {
  const { agents, catalog, codex, conversations, nativeHistory, turns } = host
  const saveRelay = (id: string, relay: StoredConversation['relay']) =>
    catalog.change(() => conversations.saveRelay(id, relay))

  async function create(orletId: string, choice: unknown): Promise<LocalHostAnswer<'createThread'>> {
    if (!agents.find(orletId)) {
      const runtime = { kind: 'codex' } as const
      catalog.change(() => agents.save({ id: orletId, name: 'Codex', folder: '', runtime, instructions: '' }))
    }
    return methods.createThread({ agentId: orletId, codex: required(object(choice), notUnderstood) })
  }

  const calls: Readonly<Record<string, HostedCall>> = {
    thread: ({ id }) => conversations.record(id),
    history: (_, input) => methods.history(input),
    events: (_, input) => methods.events(input),
    saveDraft: (_, input) => methods.saveDraft(input),
    setCodexModel: (_, input) => methods.setCodexModel(input),
    // Other agents of the same person work elsewhere.
    commands: ({ id }, { mentions }) => (mentions === true ? [] : methods.commands({ threadId: id })),

    submit({ id, relay: link }, input, relay) {
      // Codex would take the conversation back, and nobody else could have it.
      if (link === 'asked') throw new Refusal(isBeingLinked)
      const socket = readRelay(relay)?.saved.socket
      if (link && socket && socket !== link.socket) saveRelay(id, { ...link, socket })
      return methods.submit(input)
    },

    async nativeHistory({ id, nativeId, folder, relay }, { before }) {
      if (!nativeId || !relay || relay === 'asked') return null
      const place = { socket: relay.socket, threadId: nativeId, folder }
      const { ownTurns, ...page } = await withCodex(nativeHistory.read(place, filledText(before)))
      // The host may have ended before Codex had named the turn.
      const found = turns.withoutNativeId(id).filter((turn) => ownTurns.has(turn.id))
      if (found.length > 0) {
        catalog.append(() => found.forEach((turn) => turns.saveNativeId(turn, ownTurns.get(turn.id)!)))
      }
      return page
    },

    async prepareRelay({ id, nativeId, relay }) {
      if (relay === 'asked') return null
      if (relay) throw new Refusal('This conversation is connected through Relay already')
      const busy = new Refusal('Wait for the current Codex turn to finish, then try again.')
      if (turns.isWorkingIn(id)) throw busy
      if (!nativeId) throw new Refusal('Send a message first')
      saveRelay(id, 'asked')
      if (await codex.release()) return null
      saveRelay(id, null)
      throw busy
    },

    /** The request has come to nothing. */
    endRelay({ id, relay }) {
      if (relay === 'asked') saveRelay(id, null)
      return null
    },

    link({ id, nativeId }, input, relay) {
      const wanted = required(readLink(input), notUnderstood)
      if (wanted.nativeId !== nativeId) throw new Refusal('The native conversation has changed')
      const { socket } = required(readRelay(relay), 'Could not confirm Relay on this computer.').saved
      saveRelay(id, { sourceId: wanted.sourceId, socket })
      return conversations.record(id)
    },
  }

  return taking(readRequest, async ({ orletId, call: { method, input }, relay }) => {
    if (method === 'threads') return conversations.ofAgent(orletId)
    if (method === 'create') return create(orletId, input)
    const given = object(input) ?? {}
    const operation = method === 'stop' ? turns.find(String(given.operationId)) : null
    const threadId = method === 'stop' ? operation?.threadId : filledText(given.threadId)
    const conversation = conversations.find(threadId ?? '')
    if (conversation?.agentId !== orletId) throw new Refusal(unknownConversation)
    if (operation) return methods.stop({ operationId: operation.id })
    const run = Object.hasOwn(calls, method) ? calls[method] : undefined
    return required(run, notUnderstood)(conversation, given, relay)
  })
}
