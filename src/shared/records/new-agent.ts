import { dequal } from 'dequal/lite'
import { hasAtMostBytes } from '../checks.ts'
import { acceptedBy, areDistinct, idText, safeCount, slug, z } from '../schema.ts'
import { normalizeRepositoryGrant, repositoryGrant } from './repository-grant.ts'

const modelPolicy = z.union([
  z.strictObject({ mode: z.literal('platform_default') }),
  z.strictObject({ provider: idText(128), model: idText(128), reasoning: idText(128).optional() }),
])

const newAgent = z
  .object({
    name: idText(1020),
    slug: slug(100).optional(),
    visibility: z.enum(['private', 'organization']),
    configuration: z.strictObject({
      instructions: z.custom<string>((value) => typeof value === 'string' && hasAtMostBytes(value, 64_000)),
      model_policy: modelPolicy,
      work_repositories: z.array(repositoryGrant),
      connection_grants: z.array(z.string()),
    }),
    connections: z
      .array(z.object({ id: idText(), generation: safeCount, name: idText(400), toolkit: idText(400) }))
      .max(32),
    repositories: z.array(repositoryGrant.extend({ name: idText(4096) })).max(20),
    apps: z.array(z.object({ id: idText(), title: idText(320), name: slug(63) })).max(32),
  })
  .refine(({ configuration, connections }) => {
    const grants = connections.map(({ id, generation }) => `${id}:${generation}`)
    return areDistinct(grants) && dequal(configuration.connection_grants, grants)
  })
  // What the user reads in the lists must be what the configuration grants.
  .refine(({ configuration, repositories }) =>
    dequal(configuration.work_repositories, repositories.map(normalizeRepositoryGrant)),
  )
/** An agent that another agent proposes to create. */
export type NewAgent = z.infer<typeof newAgent>

export function validateNewAgent(value: unknown): NewAgent | null {
  return acceptedBy(newAgent, value)
}
