import { type ReactNode, useEffect, useEffectEvent, useRef, useState } from 'react'
import type { RosterPlacement } from '#ui/state/api/api-client.ts'
import { ConfirmDialog } from '#ui/base/common/confirm-dialog.tsx'
import type { MenuContentProps } from '#ui/base/kit/menu.tsx'
import { Popover, PopoverPopup } from '#ui/base/kit/popover.tsx'
import { RosterRenameField, type RosterRenameFieldProps } from './rename-field.tsx'
import { type MenuAgent, type RosterActions, RosterActionsMenu } from './actions-menu.tsx'

export interface RowActionsOptions {
  /** The rows as they are listed. */
  ids: readonly string[]
  actions: RosterActions | undefined
  rowOf: (agentId: string) => HTMLElement | null
  versionOf: (agentId: string) => number | undefined
  onMove: (agent: MenuAgent, move: RosterPlacement) => void
  /** Tells what came of an action that shows nothing by itself. */
  report: (outcome: { readonly status?: string; readonly error?: string }) => void
}

interface Opened {
  readonly agent: MenuAgent
  /** False while it fades out. */
  readonly isOpen: boolean
}

interface Renaming extends MenuAgent {
  /** The folded sidebar has no room for a field. */
  readonly isBesideRow: boolean
  readonly hasFailed: boolean
}

const narrowestFieldPx = 100

/** The command menu may have opened over the fading menu. */
const isDialogFocused = () => document.activeElement?.closest('[role="dialog"]') != null

/** The menu of a row, with what it leads to: the name field in the row, and the question before a deletion. */
export function useRowActions({ ids, actions, rowOf, versionOf, onMove, report }: RowActionsOptions) {
  const [menu, setMenu] = useState<(Opened & { readonly anchor: MenuContentProps['anchor'] }) | null>(null)
  const [deletion, setDeletion] = useState<Opened | null>(null)
  const [renamed, setRenamed] = useState<ReadonlyMap<string, Renaming>>(new Map())
  /** The row beside one that was deleted, which takes over the focus. */
  const neighbourId = useRef<string | null>(null)
  const focusRow = useDelayedFocus(rowOf)

  async function copyLink({ id }: MenuAgent) {
    report({})
    try {
      await actions?.copyLink?.(id)
      report({ status: 'Link copied.' })
    } catch {
      report({ error: 'The link could not be copied. Try again.' })
    }
  }

  function startRename(agent: MenuAgent) {
    const isBesideRow = (rowOf(agent.id)?.offsetWidth ?? 0) < narrowestFieldPx
    setRenamed((agents) => new Map(agents).set(agent.id, { ...agent, isBesideRow, hasFailed: false }))
  }

  async function rename({ id, name, sharing_version, hasFailed }: Renaming, text: string) {
    const next = text.trim()
    // Whoever was told that the agent changed tries again on what it has become.
    const version = hasFailed ? versionOf(id) : sharing_version
    if (version === undefined || next === '' || next === name) return
    try {
      await actions?.rename?.(id, next, version)
    } catch (error) {
      setRenamed((agents) => new Map(agents).set(id, { ...agents.get(id)!, hasFailed: true }))
      throw error
    }
  }

  async function remove({ id }: MenuAgent) {
    const place = ids.indexOf(id)
    const neighbour = ids[place + 1] ?? ids[place - 1] ?? null
    await actions?.remove?.(id)
    neighbourId.current = neighbour
  }

  return {
    openMenu: (agent: MenuAgent, anchor: MenuContentProps['anchor']) => setMenu({ agent, anchor, isOpen: true }),

    /** Agents whose rows must stay on the page. */
    isBusy: (agentId: string) =>
      renamed.has(agentId) ||
      menu?.agent.id === agentId ||
      (deletion?.isOpen === true && deletion.agent.id === agentId),

    isRenaming: (agentId: string) => renamed.has(agentId),

    /** The row, or the field for a new name in its place. */
    rowOrField(agent: RosterRenameFieldProps['agent'], row: () => ReactNode): ReactNode {
      const renaming = renamed.get(agent.id)
      if (!renaming) return row()
      const field = (
        <RosterRenameField
          agent={agent}
          onRename={(text) => rename(renaming, text)}
          onDone={(returnFocus) => {
            setRenamed((agents) => new Map([...agents].filter(([id]) => id !== agent.id)))
            if (returnFocus) focusRow(agent.id)
          }}
        />
      )
      if (!renaming.isBesideRow) return field
      return (
        <>
          {row()}
          <Popover open>
            <PopoverPopup anchor={() => rowOf(agent.id)} side="right" className="p-0">
              {field}
            </PopoverPopup>
          </Popover>
        </>
      )
    },

    popups: actions && (
      <>
        {menu && (
          <RosterActionsMenu
            agent={menu.agent}
            ids={ids}
            actions={actions}
            anchor={menu.anchor}
            // Somebody else may delete the agent meanwhile.
            open={menu.isOpen && ids.includes(menu.agent.id)}
            onClose={() => setMenu({ ...menu, isOpen: false })}
            onRename={() => startRename(menu.agent)}
            onCopyLink={() => void copyLink(menu.agent)}
            onMove={(move) => onMove(menu.agent, move)}
            onDelete={() => setDeletion({ agent: menu.agent, isOpen: true })}
            finalFocus={() =>
              renamed.has(menu.agent.id) || deletion?.isOpen || isDialogFocused() ? false : rowOf(menu.agent.id)
            }
          />
        )}
        {deletion && (
          <ConfirmDialog
            open={deletion.isOpen}
            onOpenChange={(isOpen) => {
              setDeletion({ ...deletion, isOpen })
              if (!isOpen) focusRow(neighbourId.current ?? deletion.agent.id)
              neighbourId.current = null
            }}
            tone="danger"
            title={`Delete ${deletion.agent.name}?`}
            description="This removes the agent and its conversations and stops its automations. Audit history is kept."
            confirmLabel="Delete agent"
            pendingLabel="Deleting…"
            fallbackError="The agent could not be deleted. Try again."
            onConfirm={() => remove(deletion.agent)}
          />
        )}
      </>
    ),
  }
}

/** Waits until the row is on the page again, and whatever stood in its place has gone. */
function useDelayedFocus(rowOf: RowActionsOptions['rowOf']): (agentId: string) => void {
  const [agentId, setAgentId] = useState<string | null>(null)
  const focus = useEffectEvent(() => {
    if (agentId !== null) rowOf(agentId)?.focus()
    setAgentId(null)
  })
  useEffect(() => {
    if (agentId === null) return
    const frame = requestAnimationFrame(() => focus())
    return () => cancelAnimationFrame(frame)
  }, [agentId])
  return setAgentId
}
