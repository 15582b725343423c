import { isIdText } from '#shared/checks.ts'
import type { LocalHostInput, NewInference } from '#shared/local-agents/methods.ts'
import { filledText, flag, listOf, nullOr, oneOf, readWhen, recordOf, text } from '#shared/readers.ts'
import { parseWebAddress } from '#shared/web-address.ts'
import type { Host } from '../host.ts'
import { Refusal, required } from '../refusal.ts'
import { type MethodHandlers, taking } from './method.ts'

const readNewInference = recordOf<NewInference>(
  { mode: oneOf('offline', 'direct'), endpoint: text, model: text },
  { vision: flag, key: filledText, id: filledText },
)
const readKey = recordOf<LocalHostInput<'unlockInference'>>({ id: filledText, key: filledText }, {})
const readId = recordOf<{ readonly id: string }>({ id: filledText }, {})
const readModel = recordOf<{ readonly model: string }>(
  { model: readWhen((value): value is string => isIdText(value)) },
  {},
)
const readHosted = recordOf<LocalHostInput<'saveQuillmarInference'>>(
  { endpoint: filledText, key: filledText, model: filledText, scope: filledText },
  {},
)
const readHostedKey = recordOf<LocalHostInput<'unlockQuillmarInference'>>(
  { endpoint: filledText, key: filledText, id: filledText, scope: filledText },
  {},
)
const readKeys = recordOf<LocalHostInput<'lockQuillmarInference'>>({ keys: nullOr(listOf(text)) }, {})

const ownHosts = ['127.0.0.1', '[::1]']

/** Where texts and keys may go: a provider behind https, or a model server that others cannot listen to. */
function checkEndpoint(mode: NewInference['mode'], endpoint: string): string {
  const url = required(parseWebAddress(endpoint), 'Enter a valid inference endpoint')
  if (url.search || url.hash) throw new Refusal('Enter a valid inference endpoint')
  const isOwn = ownHosts.includes(url.hostname)
  if (mode === 'offline' && !isOwn) throw new Refusal('Use a model server on this computer')
  if (mode === 'direct' && url.protocol !== 'https:') throw new Refusal('Use an HTTPS provider endpoint')
  return url.href
}

type InferenceMethod =
  | 'inference'
  | 'saveInference'
  | 'unlockInference'
  | 'restoreInference'
  | 'removeInference'
  | 'saveCodexInference'
  | 'saveQuillmarInference'
  | 'unlockQuillmarInference'
  | 'lockQuillmarInference'
  | 'quillmarInferenceConnections'

export function createInferenceMethods({ connections }: Host): Pick<MethodHandlers, InferenceMethod> {
  const unlock = taking(readKey, ({ id, key }) => {
    const connection = connections.find(id)
    if (connection?.mode !== 'direct') throw new Refusal('Direct inference connection is unavailable')
    connections.unlock(id, key, connection.endpoint)
    return null
  })

  return {
    inference: () => connections.list(),

    saveInference: taking(readNewInference, ({ mode, endpoint, model, vision = false, key, id }) => {
      if (!isIdText(model)) throw new Refusal('Enter a model identifier')
      const address = checkEndpoint(mode, endpoint)
      const providerKey = mode === 'direct' ? required(key, 'Enter a provider key') : null
      const wanted = { mode, endpoint: address, model: model.trim(), vision }
      if (providerKey === null) return connections.findSame(wanted) ?? connections.add(wanted)
      const connection = connections.add({ ...wanted, id })
      connections.unlock(connection.id, providerKey, address)
      return connection
    }),

    unlockInference: unlock,
    restoreInference: unlock,
    removeInference: taking(readId, ({ id }) => ({ deleted: connections.remove(id) })),

    saveCodexInference: taking(readModel, ({ model }) => {
      const wanted = { mode: 'codex', endpoint: '', model: model.trim(), vision: true } as const
      const found = connections.findSame(wanted)
      return { ...(found ?? connections.add(wanted)), created: !found }
    }),

    saveQuillmarInference: taking(readHosted, ({ endpoint, key, model, scope }) => {
      const found = connections.findHosted(model, scope)
      // Which of the hosted models can see, only the service knows.
      const connection = found ?? connections.add({ mode: 'quillmar', endpoint: '', model, scope, vision: true })
      connections.unlock(connection.id, key, endpoint)
      return { ...connection, created: !found }
    }),

    unlockQuillmarInference: taking(readHostedKey, ({ id, endpoint, key, scope }) => {
      if (connections.find(id)?.scope !== scope)
        throw new Refusal('This inference connection belongs to another sign-in')
      connections.unlock(id, key, endpoint)
      return null
    }),

    lockQuillmarInference: taking(readKeys, ({ keys }) => {
      connections.lockHosted(keys)
      return null
    }),

    quillmarInferenceConnections: () =>
      connections
        .list()
        .filter(({ mode }) => mode === 'quillmar')
        .map(({ id, model, scope = '' }) => ({ id, model, scope })),
  }
}
