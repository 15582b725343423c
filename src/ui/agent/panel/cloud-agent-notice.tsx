import { EmptyState } from '#ui/base/kit/empty-state.tsx'
import { SquareLock } from '#ui/base/kit/icons/registry.ts'

/** Stands in place of what an agent on this computer does not have. */
export const CloudAgentRequiredNotice = ({ children }: { children: string }) => (
  <EmptyState icon={SquareLock} title="Requires a cloud agent" description={children} />
)
