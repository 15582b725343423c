import { useRef, useState } from 'react'
import { lateCode } from '#ui/base/common/late-code.ts'
import type { MenuAgent, RosterActions } from './actions-menu.tsx'

const useConfirmDialog = lateCode(() => import('#ui/base/common/confirm-dialog.tsx'))

export interface RowDeletionOptions {
  /** The rows as they are listed. */
  ids: readonly string[]
  remove: RosterActions['remove']
  focusRow: (agentId: string) => void
}

/** The question before an agent is deleted. */
export function useRowDeletion({ ids, remove, focusRow }: RowDeletionOptions) {
  /** Stays while the dialog fades out. */
  const [asked, setAsked] = useState<{ readonly agent: MenuAgent; readonly isOpen: boolean } | null>(null)
  const dialog = useConfirmDialog(asked !== null)
  /** The row beside one that was deleted, which takes over the focus. */
  const neighbourId = useRef<string | null>(null)

  async function confirm({ id }: MenuAgent) {
    const place = ids.indexOf(id)
    const neighbour = ids[place + 1] ?? ids[place - 1] ?? null
    await remove?.(id)
    neighbourId.current = neighbour
  }

  return {
    ask: (agent: MenuAgent) => setAsked({ agent, isOpen: true }),
    askedId: asked?.isOpen ? asked.agent.id : null,
    question: asked && dialog && (
      <dialog.ConfirmDialog
        open={asked.isOpen}
        onOpenChange={(isOpen) => {
          setAsked({ ...asked, isOpen })
          if (!isOpen) focusRow(neighbourId.current ?? asked.agent.id)
          neighbourId.current = null
        }}
        tone="danger"
        title={`Delete ${asked.agent.name}?`}
        description="This removes the agent and its conversations and stops its automations. Audit history is kept."
        confirmLabel="Delete agent"
        pendingLabel="Deleting…"
        fallbackError="The agent could not be deleted. Try again."
        onConfirm={() => confirm(asked.agent)}
      />
    ),
  }
}
