import { useMemo, useState } from 'react'
import { dequal } from 'dequal/lite'
import { isObject, type JsonObject } from '#shared/checks.ts'
import { useAction } from '#ui/base/common/use-action.ts'
import { Button } from '#ui/base/kit/button.tsx'
import { Callout } from '#ui/base/kit/callout.tsx'
import { Menu, MenuContent, MenuItem, MenuTrigger } from '#ui/base/kit/menu.tsx'
import { Text } from '#ui/base/kit/text.tsx'
import { usePanelHost } from '../../panel/panel-host.ts'
import { lastingStorage } from '../lasting-storage.ts'
import type { MessageOwner } from '../messages/message-draft.ts'
import { type RelayOperations, runRelayOperation } from '../messages/run-operation.ts'
import {
  isAllowed,
  readRelayAction,
  type RelayAction,
  type RelayCommand,
  type RelayPlace,
  type SentCommand,
} from './command.ts'
import { RelayCommandForm } from './command-form.tsx'
import { createRelayCommandStore } from './command-store.ts'
import { relayFormOf } from './forms.ts'

export interface RelayManagementPanelProps {
  owner: MessageOwner
  operations: RelayOperations
  /** What the service offers to this person here. */
  actions: readonly JsonObject[]
  /** Asks what became of an earlier change of the name. */
  observation?: JsonObject | undefined
  place: RelayPlace
  onDone: () => void
}

interface Saved {
  readonly command: RelayCommand | null
  readonly retained: readonly SentCommand[]
  readonly error: string | null
}

/** The commands of one place. Its host keys it by owner and place. */
export function RelayManagementPanel({
  owner,
  operations,
  actions,
  observation,
  place,
  onDone,
}: RelayManagementPanelProps) {
  const { data } = usePanelHost()
  const [store] = useState(() => createRelayCommandStore(lastingStorage(data), owner, place))
  const restore = (): Saved => {
    try {
      return { command: store.read(), retained: store.retained(), error: null }
    } catch {
      const error = 'Your saved Control command could not be restored. Keep it for recovery.'
      return { command: null, retained: [], error }
    }
  }
  const [saved, setSaved] = useState(restore)
  const [isFormOpen, setIsFormOpen] = useState(saved.command !== null)
  const [notice, setNotice] = useState<string | null>(null)
  const [isUpdated, setIsUpdated] = useState(false)
  const { pending, run } = useAction()
  const offered = useMemo(
    () => actions.map(readRelayAction).filter((action) => action !== null && isAllowed(action, place)) as RelayAction[],
    [actions, place],
  )
  const { command, retained, error } = saved
  const isUnusable = error !== null

  const reload = (isOpen: boolean) => {
    const next = restore()
    setSaved(next)
    setIsFormOpen(isOpen && next.command !== null)
  }
  const done = () => {
    reload(false)
    onDone()
  }

  function choose(action: RelayAction): void {
    setNotice(null)
    setIsUpdated(false)
    try {
      // The open form may have sent its command meanwhile.
      const current = store.read()
      const isKept =
        current &&
        (current.intent || (current.action.name === action.name && dequal(current.action.arguments, action.arguments)))
      if (!isKept) {
        const known = new Set(relayFormOf(action.name)?.fields.map(({ key }) => key))
        const values = Object.fromEntries(Object.entries(action.defaults ?? {}).filter(([key]) => known.has(key)))
        store.save({ action, values, intent: null, receipt: null })
      }
      reload(true)
    } catch {
      const failure = 'Your Control command could not be saved. Try again before closing this view.'
      setSaved({ ...saved, error: failure })
    }
  }

  const checkName = () =>
    void run(async (signal) => {
      setNotice(null)
      const body = { ...observation, requester_id: owner.requesterId, key: crypto.randomUUID() }
      try {
        const { state, result } = await operations.create({ body, signal })
        const content = isObject(result) ? result.structuredContent : null
        if (state === 'completed' && isObject(content) && content.status === 'completed') return done()
        setNotice('The original name change is still unconfirmed. Keep its receipt for another check.')
      } catch {
        if (!signal.aborted)
          setNotice('The original name change could not be checked. Keep its receipt for another check.')
      }
    })

  const checkRetained = (one: SentCommand) =>
    void run(async (signal) => {
      setNotice(null)
      try {
        await runRelayOperation(one, operations, store.updateRetained, signal)
        reload(isFormOpen)
      } catch {
        if (!signal.aborted) setNotice('The saved command result is still unconfirmed.')
      }
    })

  const hasContent = observation || offered.length > 0 || command || retained.length > 0 || isUnusable
  if (!hasContent) return null
  return (
    <div className="flex flex-col gap-2">
      <div className="flex flex-wrap justify-end gap-2 empty:hidden">
        {observation && (
          <Button variant="outline" size="compact" disabled={pending} onClick={checkName}>
            Check name change
          </Button>
        )}
        {offered.length === 1 && (
          <Button variant="outline" size="compact" disabled={isUnusable} onClick={() => choose(offered[0]!)}>
            {relayFormOf(offered[0]!.name)!.title}
          </Button>
        )}
        {offered.length > 1 && (
          <Menu>
            <MenuTrigger
              render={
                <Button variant="outline" size="compact" disabled={isUnusable}>
                  Manage
                </Button>
              }
            />
            <MenuContent align="end">
              {offered.map((action) => (
                <MenuItem key={action.name} onClick={() => choose(action)}>
                  {relayFormOf(action.name)!.title}
                </MenuItem>
              ))}
            </MenuContent>
          </Menu>
        )}
      </div>
      {(error ?? notice) !== null && <Callout tone="danger" description={error ?? notice} />}
      {isUpdated && (
        <Text as="p" role="status" size="sm" tone="success">
          Control updated
        </Text>
      )}
      {!isFormOpen && (command !== null || isUnusable) && (
        <Button variant="outline" size="compact" className="self-start" onClick={() => reload(true)}>
          Restore saved command
        </Button>
      )}
      {retained.length > 0 && (
        <section aria-label="Retained Control commands" className="flex flex-col gap-1">
          <Text as="h4" weight="medium">
            Saved receipts
          </Text>
          <Text as="p" size="sm" tone="muted">
            An earlier command may still complete. Checking keeps its original identity.
          </Text>
          {retained.map((one) => (
            <div key={one.intent.key} className="flex items-center gap-2">
              <Text size="sm" truncate className="flex-1">
                {relayFormOf(one.action.name)!.title} · {one.receipt?.state ?? 'unconfirmed'}
              </Text>
              <Button variant="ghost" size="compact" disabled={pending} onClick={() => checkRetained(one)}>
                Check saved result
              </Button>
            </div>
          ))}
        </section>
      )}
      {isFormOpen && command && (
        <RelayCommandForm
          key={JSON.stringify([command.action.name, command.action.arguments])}
          store={store}
          operations={operations}
          command={command}
          onClose={() => reload(false)}
          onDone={() => {
            setIsUpdated(true)
            done()
          }}
          onRetained={() => reload(false)}
        />
      )}
    </div>
  )
}
