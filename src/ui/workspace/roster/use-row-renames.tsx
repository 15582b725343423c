import { type ReactNode, useState } from 'react'
import { lateCode } from '#ui/base/common/late-code.ts'
import type { MenuAgent, RosterActions } from './actions-menu.tsx'
import { RosterRenameField, type RosterRenameFieldProps } from './rename-field.tsx'

const usePopover = lateCode(() => import('#ui/base/kit/popover.tsx'))

export interface RowRenamesOptions {
  rename: RosterActions['rename']
  rowOf: (agentId: string) => HTMLElement | null
  versionOf: (agentId: string) => number | undefined
  focusRow: (agentId: string) => void
}

interface Renaming extends MenuAgent {
  /** The folded sidebar has no room for a field. */
  readonly isBesideRow: boolean
  readonly hasFailed: boolean
}

const narrowestFieldPx = 100

/** The rows whose names are being changed. */
export function useRowRenames({ rename, rowOf, versionOf, focusRow }: RowRenamesOptions) {
  const [renamed, setRenamed] = useState<ReadonlyMap<string, Renaming>>(new Map())
  const popover = usePopover(renamed.values().some(({ isBesideRow }) => isBesideRow))

  async function save({ id, name, sharing_version, hasFailed }: Renaming, text: string) {
    const next = text.trim()
    // Whoever was told that the agent changed tries again on what it has become.
    const version = hasFailed ? versionOf(id) : sharing_version
    if (version === undefined || next === '' || next === name) return
    try {
      await rename?.(id, next, version)
    } catch (error) {
      setRenamed((agents) => new Map(agents).set(id, { ...agents.get(id)!, hasFailed: true }))
      throw error
    }
  }

  return {
    has: (agentId: string) => renamed.has(agentId),

    start(agent: MenuAgent) {
      const isBesideRow = (rowOf(agent.id)?.offsetWidth ?? 0) < narrowestFieldPx
      setRenamed((agents) => new Map(agents).set(agent.id, { ...agent, isBesideRow, hasFailed: false }))
    },

    /** The row, or the field for a new name in its place. */
    rowOrField(agent: RosterRenameFieldProps['agent'], row: () => ReactNode): ReactNode {
      const renaming = renamed.get(agent.id)
      if (!renaming) return row()
      const field = (
        <RosterRenameField
          agent={agent}
          onRename={(text) => save(renaming, text)}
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
          {popover && (
            <popover.Popover open>
              <popover.PopoverPopup anchor={() => rowOf(agent.id)} side="right" className="p-0">
                {field}
              </popover.PopoverPopup>
            </popover.Popover>
          )}
        </>
      )
    },
  }
}
