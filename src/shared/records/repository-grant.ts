import { matching, rebuiltBy, z } from '../schema.ts'

/** The access of an agent to one repository. */
export const repositoryGrant = z.object({
  repository_id: matching(/^repo_[a-zA-Z0-9]{1,100}$/),
  permission: z.enum(['read', 'write']),
  write_branches: z.array(z.string()).max(32),
  exclude_default_branch: z.boolean().optional(),
})
export type RepositoryGrant = z.infer<typeof repositoryGrant>

export function normalizeRepositoryGrant(value: unknown): RepositoryGrant | null {
  return rebuiltBy(repositoryGrant, value)
}
