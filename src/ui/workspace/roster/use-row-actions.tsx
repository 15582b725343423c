import { useEffect, useEffectEvent, useState } from 'react'
import type { RosterPlacement } from '#ui/state/api/api-client.ts'
import { lateCode } from '#ui/base/common/late-code.ts'
import type { MenuContentProps } from '#ui/base/kit/menu.tsx'
import type { MenuAgent, RosterActions } from './actions-menu.tsx'
import { useRowDeletion } from './use-row-deletion.tsx'
import { useRowRenames } from './use-row-renames.tsx'

const useActionsMenu = lateCode(() => import('./actions-menu.tsx'))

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

interface OpenedMenu {
  readonly agent: MenuAgent
  readonly anchor: MenuContentProps['anchor']
  /** False while it fades out. */
  readonly isOpen: boolean
}

/** The command menu may have opened over the fading menu. */
const isDialogFocused = () => document.activeElement?.closest('[role="dialog"]') != null

/** The menu of a row, with what it leads to. */
export function useRowActions({ ids, actions, rowOf, versionOf, onMove, report }: RowActionsOptions) {
  const [menu, setMenu] = useState<OpenedMenu | null>(null)
  const popup = useActionsMenu(menu !== null)
  const focusRow = useDelayedFocus(rowOf)
  const renames = useRowRenames({ rename: actions?.rename, rowOf, versionOf, focusRow })
  const deletion = useRowDeletion({ ids, remove: actions?.remove, focusRow })

  async function copyLink({ id }: MenuAgent) {
    report({})
    try {
      await actions?.copyLink?.(id)
      report({ status: 'Link copied.' })
    } catch {
      report({ error: 'The link could not be copied. Try again.' })
    }
  }

  return {
    openMenu: (agent: MenuAgent, anchor: MenuContentProps['anchor']) => setMenu({ agent, anchor, isOpen: true }),

    /** Agents whose rows must stay on the page. */
    isBusy: (agentId: string) => renames.has(agentId) || menu?.agent.id === agentId || deletion.askedId === agentId,

    isRenaming: renames.has,
    rowOrField: renames.rowOrField,

    popups: actions && (
      <>
        {menu && popup && (
          <popup.RosterActionsMenu
            agent={menu.agent}
            ids={ids}
            actions={actions}
            anchor={menu.anchor}
            // Somebody else may delete the agent meanwhile.
            open={menu.isOpen && ids.includes(menu.agent.id)}
            onClose={() => setMenu({ ...menu, isOpen: false })}
            onRename={() => renames.start(menu.agent)}
            onCopyLink={() => void copyLink(menu.agent)}
            onMove={(move) => onMove(menu.agent, move)}
            onDelete={() => deletion.ask(menu.agent)}
            finalFocus={() =>
              renames.has(menu.agent.id) || deletion.askedId !== null || isDialogFocused()
                ? false
                : rowOf(menu.agent.id)
            }
          />
        )}
        {deletion.question}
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
