import { useEffect, useRef, useState } from 'react'
import { errorText } from '#shared/api-error.ts'
import { ConfirmDialog } from '#ui/base/common/confirm-dialog.tsx'
import { formatDateAndClock } from '#ui/base/common/times.ts'
import { Button } from '#ui/base/kit/button.tsx'
import { FailureText, Text } from '#ui/base/kit/text.tsx'
import type { ThreadWorkspace, ThreadWorkspacesPage } from '#ui/state/api/agent-computer-records.ts'
import { mergeById } from '#ui/state/api/merge-by-id.ts'
import { useWorkspace } from '#ui/state/workspace-context.ts'

const stateLabels: Readonly<Record<string, string>> = {
  kept: 'Kept',
  scheduled: 'Retained',
  retiring: 'Retiring',
  deleted: 'Deleted',
}

/** The room that finished threads still take up, and what to do about it. */
export function ThreadWorkspacesPanel({ organizationId, agentId }: { organizationId: string; agentId: string }) {
  const { conversations } = useWorkspace().api
  const [page, setPage] = useState<ThreadWorkspacesPage | null>(null)
  const [error, setError] = useState<string | null>(null)
  const [isLoading, setIsLoading] = useState(false)
  const left = useRef<AbortController>(null)
  useEffect(() => {
    const leaving = new AbortController()
    left.current = leaving
    return () => leaving.abort()
  }, [])
  const call = () => ({ organizationId, agentId, signal: left.current?.signal })

  async function load(cursor?: string) {
    setIsLoading(true)
    setError(null)
    try {
      const next = await conversations.workspaces({ ...call(), cursor })
      setPage((shown) => (cursor ? { ...next, items: mergeById(shown?.items ?? [], next.items) } : next))
    } catch (failure) {
      setError(errorText(failure, 'Workspaces could not be loaded.'))
    }
    setIsLoading(false)
  }

  async function update(workspace: ThreadWorkspace, action: 'keep' | 'delete') {
    const changed = await conversations.updateWorkspace({ ...call(), workspaceId: workspace.id, action })
    setPage((shown) => shown && { ...shown, items: shown.items.map((one) => (one.id === changed.id ? changed : one)) })
  }

  async function keep(workspace: ThreadWorkspace) {
    setError(null)
    await update(workspace, 'keep').catch((failure: unknown) =>
      setError(errorText(failure, 'Workspace could not be kept.')),
    )
  }

  return (
    <section aria-label="Thread workspaces" className="flex flex-col items-start gap-2 border-t border-line-soft pt-4">
      <Button variant="outline" size="compact" busy={isLoading} onClick={() => void load()}>
        {page ? 'Refresh thread workspaces' : 'Thread workspaces'}
      </Button>
      <FailureText>{error}</FailureText>
      {page && (
        <>
          <Text as="p">
            {page.occupied} of {page.limit} workspace slots reserved
          </Text>
          <Text as="p" size="sm" tone="muted">
            Kept workspaces retain storage. On the web, you can delete a workspace after archiving its thread.
          </Text>
          {page.items.length === 0 && <Text tone="muted">No retained workspaces.</Text>}
          <ul className="w-full">
            {page.items.map((workspace) => (
              <Workspace
                key={workspace.id}
                workspace={workspace}
                onKeep={() => void keep(workspace)}
                onDelete={() => update(workspace, 'delete')}
              />
            ))}
          </ul>
          {page.next_cursor && (
            <Button variant="ghost" size="compact" busy={isLoading} onClick={() => void load(page.next_cursor!)}>
              Older workspaces
            </Button>
          )}
        </>
      )}
    </section>
  )
}

interface WorkspaceProps {
  workspace: ThreadWorkspace
  onKeep: () => void
  onDelete: () => Promise<void>
}

function Workspace({ workspace, onKeep, onDelete }: WorkspaceProps) {
  const { id, name, state, reason, cleanup_after: cleanup } = workspace
  const end = formatDateAndClock(cleanup)
  return (
    <li className="flex flex-col items-start gap-1 border-b border-line-faint py-2.5 last:border-0">
      <Text weight="medium" truncate title={name} className="max-w-full">
        {name}
      </Text>
      {!name.endsWith(id) && (
        <Text mono size="xs" tone="subtle" truncate className="max-w-full">
          {id}
        </Text>
      )}
      <Text size="sm" tone="muted">
        {[stateLabels[state] ?? state, reason].filter(Boolean).join(' · ')}
      </Text>
      {end && (
        <Text size="sm" tone="muted">
          Eligible after {end}; safety is checked again before deletion.
        </Text>
      )}
      <div className="flex gap-2 pt-1 empty:hidden">
        {workspace.can_keep && (
          <Button variant="outline" size="compact" onClick={onKeep}>
            Keep workspace
          </Button>
        )}
        {workspace.can_delete && (
          <ConfirmDialog
            tone="danger"
            title={`Delete workspace for ${name}?`}
            description="This deletes local files and may interrupt running work, including changes that were never pushed. Thread history stays."
            confirmLabel="Delete workspace"
            onConfirm={onDelete}
            trigger={
              <Button variant="quietDanger" size="compact">
                Delete workspace
              </Button>
            }
          />
        )}
      </div>
    </li>
  )
}
