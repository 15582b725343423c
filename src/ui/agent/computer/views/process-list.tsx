import { EmptyState } from '#ui/base/kit/empty-state.tsx'
import { iconRegistry } from '#ui/base/kit/icons/registry.ts'
import { Text } from '#ui/base/kit/text.tsx'
import type { ComputerProcess } from '#ui/state/api/agent-computer-records.ts'

const namePattern = /^(.+)[-_]([0-9a-f]{8}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{12})$/i

/** A name that a program has made ends in a long id, which nobody reads first. */
export function splitProcessName(full: string): { readonly name: string; readonly id: string | null } {
  const [, name, id] = namePattern.exec(full) ?? []
  return name !== undefined && id !== undefined ? { name, id } : { name: full, id: null }
}

export function ComputerProcessList({ processes }: { processes: readonly ComputerProcess[] }) {
  if (processes.length === 0) {
    return (
      <EmptyState
        icon={iconRegistry.Cpu}
        title="No processes yet"
        description="Processes started in this agent’s computer will appear here."
      />
    )
  }
  return (
    <ul aria-label="Workspace processes">
      {processes.map((process) => {
        const { name, id } = splitProcessName(process.name)
        return (
          <li key={process.id} className="flex items-baseline gap-3 border-b border-line-faint py-2.5 last:border-0">
            <div className="min-w-0 flex-1">
              <Text weight="medium" truncate title={process.name}>
                {name}
              </Text>
              {id && (
                <Text mono size="xs" tone="subtle" truncate title={id}>
                  {id}
                </Text>
              )}
            </div>
            <Text size="sm" tone="muted">
              {process.status.replaceAll('_', ' ')}
            </Text>
          </li>
        )
      })}
    </ul>
  )
}
