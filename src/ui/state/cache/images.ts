import { filledText, recordOf, text } from '#shared/readers.ts'
import type { CacheContext } from './context.ts'
import type { LocalCollections } from './local-collections.ts'
import { whenRefused } from './pages.ts'
import { createServerRows, type ServerRows } from './server-collection.ts'
import type { ImageRow } from './rows.ts'
import type { AvatarCache } from './types.ts'

const imageRow = recordOf<ImageRow>({ id: text, url: filledText }, {})

const digestPattern = /^[0-9a-f]{64}$/

export const imageAddress = (bytes: Uint8Array): string => `data:image/webp;base64,${bytes.toBase64()}`

async function avatarAddress(image: Blob, digest: string): Promise<string> {
  if (image.type !== 'image/webp') throw new Error('Unexpected avatar content type')
  const bytes = await image.bytes()
  const found = new Uint8Array(await crypto.subtle.digest('SHA-256', bytes)).toHex()
  if (found !== digest) throw new Error('Avatar digest mismatch')
  return imageAddress(bytes)
}

/** The pictures of the agents. A picture never changes: another one has another digest. */
export function createAvatars(context: CacheContext, keys: LocalCollections['avatarKeys']): AvatarCache {
  const { api, organizationId, queryClient, persistence } = context
  const images = new Map<string, { readonly agentId: string; readonly rows: ServerRows<ImageRow> }>()

  function createImage(id: string, agentId: string, digest: string, variant: string | undefined) {
    return createServerRows<ImageRow>(context, {
      id,
      queryKey: ['avatar', organizationId, agentId, digest, variant ?? 'image'],
      stored: { version: 1, read: imageRow },
      staleTime: Infinity,
      async load() {
        const isCurrent = context.guard(agentId)
        if (!digestPattern.test(digest) || !isCurrent()) return []
        // First of all, so that whatever is stored can be found again when the agent is forgotten.
        await keys.save({ id, agentId }, isCurrent)
        if (!isCurrent()) return []
        const url = await whenRefused([401, 403, 404], null, async () =>
          avatarAddress(await api.avatar({ organizationId, agentId, version: digest, asset: variant }), digest),
        )
        return url !== null && isCurrent() ? [{ id: 'image', url }] : []
      },
    })
  }

  return {
    image(agentId, digest, variant) {
      const id = `avatar:${agentId}:${variant ?? 'image'}:${digest}`
      const make = () => ({ agentId, rows: createImage(id, agentId, digest, variant) })
      return images.getOrInsertComputed(id, make).rows.collection
    },

    async forget(agentId) {
      await keys.ready()
      queryClient.removeQueries({ queryKey: ['avatar', organizationId, agentId] })
      const open = [...images].filter(([, image]) => image.agentId === agentId)
      const stored = keys.collection.toArray.filter((row) => row.agentId === agentId)
      for (const [id] of open) images.delete(id)
      await Promise.all([
        ...open.map(([, { rows }]) => rows.forget()),
        ...stored.map(({ id }) => persistence?.write(id, 1, { replace: true })),
      ])
      await keys.removeWhere((row) => row.agentId === agentId)
    },
  }
}
