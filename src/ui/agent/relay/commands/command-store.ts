import { dequal } from 'dequal/lite'
import { jsonBytes } from '#shared/checks.ts'
import { parseJson } from '#shared/readers.ts'
import type { TextStorage } from '../lasting-storage.ts'
import type { MessageOwner } from '../messages/message-draft.ts'
import {
  buildArguments,
  checkCommand,
  isAllowed,
  type RelayAction,
  type RelayCommand,
  type RelayPlace,
  type SentCommand,
} from './command.ts'

export interface RelayCommandStore {
  read(): RelayCommand | null
  save(command: RelayCommand): void
  clear(): void
  /** Commands that were put aside before they were confirmed. */
  retained(): readonly SentCommand[]
  /** Puts the current command aside. */
  retain(): void
  updateRetained(command: SentCommand): void
  prepare(action: RelayAction, values: RelayCommand['values'], key: string): SentCommand
}

const longest = { command: 400_000, retained: 2_000_000, arguments: 65_536 }
const mostRetained = 100

/** The commands of one place, which outlive a reload of the page until they are confirmed. */
export function createRelayCommandStore(
  storage: TextStorage,
  { organizationId, agentId, requesterId, scope }: MessageOwner,
  place: RelayPlace,
): RelayCommandStore {
  const name = JSON.stringify(['quillmar-relay-management-v1', organizationId, agentId, requesterId, scope, place])
  const retainedName = `${name}:retained`
  const check = (value: unknown) => checkCommand(value, place, requesterId)

  function read(): RelayCommand | null {
    const text = storage.getItem(name)
    if (text === null) return null
    if (text.length > longest.command) throw new Error('This saved Relay command could not be restored.')
    return check(parseJson(text))
  }

  function retained(): SentCommand[] {
    const text = storage.getItem(retainedName)
    if (text === null) return []
    if (text.length > longest.retained) throw new Error('Saved Relay receipts exceed their limit.')
    const list = parseJson(text)
    if (!Array.isArray(list) || list.length > mostRetained)
      throw new Error('Saved Relay receipts could not be restored.')
    return list.map((value) => {
      const command = check(value)
      if (!command.intent) throw new Error('A retained Relay receipt needs its original command.')
      return command as SentCommand
    })
  }

  function writeRetained(list: readonly SentCommand[]): void {
    const text = JSON.stringify(list)
    if (list.length > mostRetained || text.length > longest.retained)
      throw new Error('Keep your existing Relay receipts before starting another command.')
    storage.setItem(retainedName, text)
  }

  return {
    read,
    retained,
    save: (command) => storage.setItem(name, JSON.stringify(check(command))),
    clear: () => storage.removeItem(name),

    retain() {
      const command = read()
      if (!command?.intent) throw new Error('A pending Relay command is required.')
      // Those that are done have been seen, and would take the place of others.
      const list = retained().filter(({ receipt }) => receipt?.state !== 'completed')
      const known = list.find(({ intent }) => intent.key === command.intent!.key)
      if (known && !dequal(known.intent, command.intent)) throw new Error('The saved Relay command changed.')
      if (!known) writeRetained([...list, command as SentCommand])
      storage.removeItem(name)
    },

    updateRetained(command) {
      const list = retained()
      const index = list.findIndex(({ intent }) => dequal(intent, command.intent))
      if (index < 0) throw new Error('Choose an existing saved Relay receipt.')
      writeRetained(list.with(index, check(command) as SentCommand))
    },

    prepare(action, values, key) {
      if (!isAllowed(action, place)) throw new Error('Choose an available Relay action.')
      const given = buildArguments({ action, values })
      if (jsonBytes(given) > longest.arguments) throw new Error('This Relay command is too large.')
      const intent = { requester_id: requesterId, key, name: action.name, arguments: given }
      return check({ action, values, intent, receipt: null }) as SentCommand
    },
  }
}
